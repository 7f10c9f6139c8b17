import type { StoreCore } from './core.ts';

export const drivePointerOps = (_core: StoreCore) => ({});
