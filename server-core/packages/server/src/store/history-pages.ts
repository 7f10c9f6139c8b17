import type { StoreCore } from './core.ts';

export const historyPageOps = (_core: StoreCore) => ({});
