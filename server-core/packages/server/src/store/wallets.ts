import type { StoreCore } from './core.ts';

export const walletOps = (_core: StoreCore) => ({});
