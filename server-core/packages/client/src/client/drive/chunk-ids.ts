/** Ids of chunks as the nodes name them; lists from hosts and documents may hold anything. */
import { fieldsOf, listOf } from '@tarvesk/wire';

export const isChunkId = (id: unknown): id is string => typeof id === 'string' && /^[0-9a-f]{64}$/.test(id);

export const chunkIds = (ids: unknown): string[] => [...new Set([ids].flat())].filter(isChunkId);

/** The chunks of an attachment's drive copy. */
export const chunkIdsOfDrive = (drive: unknown): string[] =>
  chunkIds(listOf(fieldsOf(drive).chunks).map((chunk) => fieldsOf(chunk).id));
