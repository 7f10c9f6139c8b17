/** Names and checks that the parts of the drive hub share. */
import { chunkIdOf } from '@tarvesk/network';
import type { Candidate } from './fleet/pickers.ts';

export type Log = (line: string) => void;

const HEX_64 = /^[0-9a-f]{64}$/i;
const isHex64 = (value: unknown): value is string => typeof value === 'string' && HEX_64.test(value);

export const isChunkId = isHex64;
export const isDriveId = isHex64;

/** Bytes whose hash is their id: made by `chunkOf` and `checkedChunk` only, so that nobody hashes or believes twice. */
export interface Chunk {
  readonly id: string;
  readonly bytes: Buffer;
}

export const chunkOf = (bytes: Buffer): Chunk => ({ id: chunkIdOf(bytes), bytes });

/** Nothing for bytes that are not those of the id. */
export function checkedChunk(id: string, bytes: Buffer): Chunk | undefined {
  const chunk = chunkOf(bytes);
  return bytes.length > 0 && chunk.id === id.toLowerCase() ? chunk : undefined;
}

/** A live drive of the fleet, as pickers and healing see it. */
export interface FleetCandidate extends Candidate {
  /** Connected to this node. */
  local: boolean;
  /** It, or its node, has just let a request time out. */
  isSilent: boolean;
}

/** Sizes and counts of others: a text would turn sums into texts, and nothing is larger than a number counts exactly. */
export const sizeOf = (value: unknown): number =>
  typeof value === 'number' && value > 0 ? Math.min(value, Number.MAX_SAFE_INTEGER) : 0;
