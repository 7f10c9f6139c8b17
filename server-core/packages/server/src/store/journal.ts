import type { StoreCore } from './core.ts';

export const journalOps = (_core: StoreCore) => ({});
