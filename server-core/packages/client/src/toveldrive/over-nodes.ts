/** A whole backup in one call, for programs without a client object. */
import { backupJSON, type DrivePointer, restoreJSON } from './backup.ts';
import { type ChunkFetch, nodeTransport, type TransportOptions } from './node-transport.ts';

export const backupJSONToNodes = (
  value: unknown,
  key: Uint8Array,
  bases: readonly string[],
  fetchImpl: ChunkFetch,
  options?: TransportOptions,
): Promise<DrivePointer> => backupJSON(value, key, nodeTransport(bases, fetchImpl, options).putChunk);

/** Takes any key: heirs open the backup of somebody else. */
export const restoreJSONFromNodes = (
  pointer: DrivePointer,
  key: Uint8Array,
  bases: readonly string[],
  fetchImpl: ChunkFetch,
  options?: TransportOptions,
): Promise<unknown> => restoreJSON(pointer, key, nodeTransport(bases, fetchImpl, options).getChunk);
