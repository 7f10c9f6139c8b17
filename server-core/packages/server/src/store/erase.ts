import type { StoreCore } from './core.ts';

export const eraseOps = (_core: StoreCore) => ({});
