/**
 * Counts the memory that callers make this process use: for requests and frames that have come in part, and for answers that
 * nobody reads.
 */
import { getHeapStatistics } from 'node:v8';
import { HeldBytes, type HeldPart } from './held-bytes.ts';
import type { Owner } from './owner-tree.ts';

/** Smaller amounts are not counted, since tens of thousands of connections hold a little each. */
export const NOTABLE_BYTES = 16 * 1024;

/** Callers may use half of the heap. Node sets the heap's size by the memory of the machine or container. */
export const memory = new HeldBytes<() => void>(getHeapStatistics().heap_size_limit / 2, (drop) => drop());

/**
 * Counts memory that a caller uses. Users, strangers and homeservers are weighed against each other first, so that a
 * stranger with many addresses takes nothing from users.
 */
export const holdMemory = (
  kind: 'users' | 'strangers' | 'servers',
  owner: Owner,
  drop: () => void,
): HeldPart => memory.hold([kind, ...owner], drop);
