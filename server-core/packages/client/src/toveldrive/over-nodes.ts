/** Stores and restores backups in single calls, for programs without a client object. */
import { backupJSON, type DrivePointer, restoreJSON } from './backup.ts';
import { type ChunkFetch, type ChunkTransport, chunkTransport, type PutStat } from './node-transport.ts';

export const nodeTransport = (
  bases: readonly unknown[],
  fetchImpl: ChunkFetch,
  owner?: string,
  pin?: string,
  onStat?: (stat: PutStat) => unknown,
): ChunkTransport => chunkTransport(bases, fetchImpl, { owner, pin, onStat });

export const backupJSONToNodes = (
  value: unknown,
  key: Uint8Array,
  bases: readonly string[],
  fetchImpl: ChunkFetch,
  owner?: string,
  pin?: string,
): Promise<DrivePointer> => backupJSON(value, key, nodeTransport(bases, fetchImpl, owner, pin).putChunk);

/** Restores a backup. The key may be that of another account, as heirs open what was left to them. */
export const restoreJSONFromNodes = (
  pointer: DrivePointer,
  key: Uint8Array,
  bases: readonly string[],
  fetchImpl: ChunkFetch,
): Promise<unknown> => restoreJSON(pointer, key, nodeTransport(bases, fetchImpl).getChunk);
