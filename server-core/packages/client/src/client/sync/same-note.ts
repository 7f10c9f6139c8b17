/** The id of a note. All devices that note one event make the same id, and the homeserver keeps one note. */
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';

export const sameNoteId = (...about: readonly string[]): string =>
  bytesToHex(sha256(utf8(about.join('|')))).slice(0, 16);
