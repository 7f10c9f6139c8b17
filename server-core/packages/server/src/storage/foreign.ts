/**
 * Names files of other homeservers. Their ids are made there, and somebody could store other bytes under a known id. So
 * each file is stored under its id together with its homeserver, and given out for that one only.
 */
import { hash } from 'node:crypto';

const FOREIGN_RE = /^(.+)_[0-9a-f]{32}$/;
/** An id with its homeserver has at most 128 characters, so the id alone has at most so many. */
const MAX_NAME = 95;

export const hashOf = (text: string | Uint8Array): string => hash('sha256', text);

/** The id as it begins the names of all copies. Long ids are replaced by their hash. */
export const nameOf = (id: string): string => (id.length > MAX_NAME ? hashOf(id) : id);

/** Stands for a homeserver in the ids of its files. */
export const originMark = (origin: string): string => hashOf(origin.toLowerCase()).slice(0, 32);

/** The mark of the homeserver from which a file came. Undefined for a file that was uploaded here. */
export const originOfFile = (indexId: string): string | undefined =>
  isForeign(indexId) ? indexId.slice(-32) : undefined;

/** Stands for a user in the index, which so names no user of whom somebody has files. */
export const uploaderMark = (userId: string): string => hashOf(userId).slice(0, 20);

/** The id under which the file of another homeserver is stored here. */
export const foreignId = (id: string, origin: string): string => `${nameOf(id)}_${originMark(origin)}`;

export const isForeign = (indexId: string): boolean => FOREIGN_RE.test(indexId);

/** What the ids of all copies of a file have in common, from whatever homeserver they came. */
export const sharedName = (indexId: string): string => FOREIGN_RE.exec(indexId)?.[1] ?? nameOf(indexId);
