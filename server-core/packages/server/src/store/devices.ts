import type { StoreCore } from './core.ts';

export const deviceOps = (_core: StoreCore) => ({});
