/** The id of a note that each own device writes by itself when it hears the same: the homeserver keeps the first. */
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';

export const sameNoteId = (...about: readonly string[]): string =>
  bytesToHex(sha256(utf8(about.join('|')))).slice(0, 16);
