/*
 * Gives an object with no operations and leaves the core untouched.
 */
import type { StoreCore } from './core.ts';

export const reactionOps = (_core: StoreCore) => ({});
