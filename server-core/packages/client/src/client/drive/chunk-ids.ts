/** Reads the ids of chunks out of lists from hosts and documents, which may hold anything. */
import { isHex64 } from '@tarvesk/crypto/bytes';
import { fieldsOf, listOf } from '@tarvesk/wire';

export const chunkIds = (ids: unknown): string[] => [...new Set([ids].flat())].filter(isHex64);

/** The chunks of an attachment's drive copy. */
export const chunkIdsOfDrive = (drive: unknown): string[] =>
  chunkIds(listOf(fieldsOf(drive).chunks).map((chunk) => fieldsOf(chunk).id));
