import type { StoreCore } from './core.ts';

export const archiveOps = (_core: StoreCore) => ({});
