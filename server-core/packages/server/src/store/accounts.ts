import type { StoreCore } from './core.ts';

export const accountOps = (_core: StoreCore) => ({});
