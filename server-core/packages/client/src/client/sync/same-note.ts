/**
 * Makes the id of a note. All devices of the user that hear of one event make the same id, and the homeserver keeps
 * only the first note.
 */
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';

export const sameNoteId = (...about: readonly string[]): string =>
  bytesToHex(sha256(utf8(about.join('|')))).slice(0, 16);
