/*
 * Its one function accepts the store core and contributes no operations.
 */
import type { StoreCore } from './core.ts';

export const outboxOps = (_core: StoreCore) => ({});
