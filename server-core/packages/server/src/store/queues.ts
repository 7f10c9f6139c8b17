/*
 * Returns a fresh empty object for whichever store core it receives.
 */
import type { StoreCore } from './core.ts';

export const queueOps = (_core: StoreCore) => ({});
