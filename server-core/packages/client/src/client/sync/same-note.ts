/**
 * The id of a note that several of the user's devices write when they hear the same. The homeserver keeps the first and drops
 * the others.
 */
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';

export const sameNoteId = (...about: readonly string[]): string =>
  bytesToHex(sha256(utf8(about.join('|')))).slice(0, 16);
