import type { StoreCore } from './core.ts';

export const commentOps = (_core: StoreCore) => ({});
