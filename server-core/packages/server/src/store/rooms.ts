/*
 * Maps the store core to an empty object, reading nothing from it.
 */
import type { StoreCore } from './core.ts';

export const roomOps = (_core: StoreCore) => ({});
