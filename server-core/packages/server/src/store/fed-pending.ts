import type { StoreCore } from './core.ts';

export const fedPendingOps = (_core: StoreCore) => ({});
