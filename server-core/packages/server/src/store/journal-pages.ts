import type { StoreCore } from './core.ts';

export const journalPageOps = (_core: StoreCore) => ({});
