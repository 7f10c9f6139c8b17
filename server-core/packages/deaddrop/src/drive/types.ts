/** Names and checks that the parts of the drive hub share. */
import { chunkIdOf } from '@tarvesk/network';
import type { Candidate } from './fleet/pickers.ts';

export type Log = (line: string) => void;

const HEX_64 = /^[0-9a-f]{64}$/i;
const isHex64 = (value: unknown): value is string => typeof value === 'string' && HEX_64.test(value);

export const isChunkId = isHex64;
export const isDriveId = isHex64;

/** Bytes that are proven to match their id. Only `chunkOf` and `checkedChunk` make such an object. */
export interface Chunk {
  readonly id: string;
  readonly bytes: Buffer;
}

export const chunkOf = (bytes: Buffer): Chunk => ({ id: chunkIdOf(bytes), bytes });

/** Makes a chunk of the bytes. Undefined when they don't match the id. */
export function checkedChunk(id: string, bytes: Buffer): Chunk | undefined {
  const chunk = chunkOf(bytes);
  return bytes.length > 0 && chunk.id === id.toLowerCase() ? chunk : undefined;
}

/** A drive that can be reached, connected to this node or to another one. */
export interface FleetCandidate extends Candidate {
  /** True when the drive is connected to this node. */
  local: boolean;
  /** True when the drive or its node has just let a request time out. */
  isSilent: boolean;
}

/** Reads a size that another program has sent. Anything but a number would spoil the sums, so it counts as 0. */
export const sizeOf = (value: unknown): number =>
  typeof value === 'number' && value > 0 ? Math.min(value, Number.MAX_SAFE_INTEGER) : 0;
