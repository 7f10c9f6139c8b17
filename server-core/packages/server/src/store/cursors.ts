import type { StoreCore } from './core.ts';

export const cursorOps = (_core: StoreCore) => ({});
