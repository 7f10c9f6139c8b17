/**
 * Names files of other homeservers. A homeserver could send other bytes under the id of somebody else's file. So each
 * file is stored under its id and its homeserver, and given out as a file of that one only.
 */
import { hash } from 'node:crypto';

const FOREIGN_RE = /^(.+)_[0-9a-f]{32}$/;
/** The longest id that is stored as it is. With the mark of its homeserver it has at most 128 characters. */
const MAX_NAME = 95;

export const hashOf = (text: string | Uint8Array): string => hash('sha256', text);

/** The beginning that the names of all copies of a file share: its id, or the hash of a long one. */
export const nameOf = (id: string): string => (id.length > MAX_NAME ? hashOf(id) : id);

/** A short mark that stands for a homeserver in the ids of its files. */
export const originMark = (origin: string): string => hashOf(origin.toLowerCase()).slice(0, 32);

/** The mark of the homeserver that has sent a file. Undefined for a file that was uploaded here. */
export const originOfFile = (indexId: string): string | undefined =>
  isForeign(indexId) ? indexId.slice(-32) : undefined;

/** A mark that stands for a user in the index of files, so that the index holds no names. */
export const uploaderMark = (userId: string): string => hashOf(userId).slice(0, 20);

/** The id under which the file of another homeserver is stored here. */
export const foreignId = (id: string, origin: string): string => `${nameOf(id)}_${originMark(origin)}`;

export const isForeign = (indexId: string): boolean => FOREIGN_RE.test(indexId);

/** The name that all copies of a file share, whichever homeserver has sent them. */
export const sharedName = (indexId: string): string => FOREIGN_RE.exec(indexId)?.[1] ?? nameOf(indexId);
