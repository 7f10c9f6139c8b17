import type { StoreCore } from './core.ts';

export const scheduledOps = (_core: StoreCore) => ({});
