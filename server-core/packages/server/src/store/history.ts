import type { StoreCore } from './core.ts';

export const historyOps = (_core: StoreCore) => ({});
