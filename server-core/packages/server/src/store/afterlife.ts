import type { StoreCore } from './core.ts';

export const afterlifeOps = (_core: StoreCore) => ({});
