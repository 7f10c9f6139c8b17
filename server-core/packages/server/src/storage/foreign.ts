/**
 * Files of other homeservers. Their ids are made elsewhere and known to others, who could put other bytes under them: so
 * each is kept under its id and its origin together, and served for that origin only.
 */
import { hash } from 'node:crypto';

const FOREIGN_RE = /^(.+)_[0-9a-f]{32}$/;
/** An id has up to 128 characters, with its origin. */
const MAX_NAME = 95;

export const hashOf = (text: string | Uint8Array): string => hash('sha256', text);

/** What stands for an id in the names of its copies. */
export const nameOf = (id: string): string => (id.length > MAX_NAME ? hashOf(id) : id);

/** Stands for a homeserver in the names of its files. */
export const originMark = (origin: string): string => hashOf(origin.toLowerCase()).slice(0, 32);

/** The mark of the homeserver that a file belongs to; undefined for one of this server. */
export const originOfFile = (indexId: string): string | undefined =>
  isForeign(indexId) ? indexId.slice(-32) : undefined;

/** Stands for a user in the entries of his files. */
export const uploaderMark = (userId: string): string => hashOf(userId).slice(0, 20);

/** The id under which the index knows the file `id` of the homeserver `origin`. */
export const foreignId = (id: string, origin: string): string => `${nameOf(id)}_${originMark(origin)}`;

export const isForeign = (indexId: string): boolean => FOREIGN_RE.test(indexId);

/** What all copies of a file have in common, whatever origin they came from. */
export const sharedName = (indexId: string): string => FOREIGN_RE.exec(indexId)?.[1] ?? nameOf(indexId);
