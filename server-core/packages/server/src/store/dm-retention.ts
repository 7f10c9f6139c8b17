import type { StoreCore } from './core.ts';

export const dmRetentionOps = (_core: StoreCore) => ({});
