/**
 * What others make this process hold in memory, by whichever door: bodies and frames that are not whole yet, replies and frames
 * that nobody reads.
 */
import { getHeapStatistics } from 'node:v8';
import { HeldBytes, type HeldPart } from './held-bytes.ts';
import type { Owner } from './owner-tree.ts';

/** Less is not worth counting: tens of thousands of connections have a little. */
export const NOTABLE_BYTES = 16 * 1024;

/** The heap's limit is a share of the machine's memory, or of the container's. */
export const memory = new HeldBytes<() => void>(getHeapStatistics().heap_size_limit / 2, (drop) => drop());

/** Each kind of owner is sure of its part: whoever uses many addresses, or domains, takes nothing from users. */
export const holdMemory = (
  kind: 'users' | 'strangers' | 'servers',
  owner: Owner,
  drop: () => void,
): HeldPart => memory.hold([kind, ...owner], drop);
