/*
 * Takes the store core and returns an empty set of operations.
 */
import type { StoreCore } from './core.ts';

export const oauthObjectOps = (_core: StoreCore) => ({});
