import type { StoreCore } from './core.ts';

export const deletionLogOps = (_core: StoreCore) => ({});
