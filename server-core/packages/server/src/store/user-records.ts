import type { StoreCore } from './core.ts';

export const userRecordOps = (_core: StoreCore) => ({});
