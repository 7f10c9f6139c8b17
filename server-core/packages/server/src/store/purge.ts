/*
 * Builds an operations object without members; the core goes unused.
 */
import type { StoreCore } from './core.ts';

export const purgeOps = (_core: StoreCore) => ({});
