import type { StoreCore } from './core.ts';

export const sessionOps = (_core: StoreCore) => ({});
