/** The public form of an account id: its owner recognises drives by it, and nobody reads the account from it. */
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';

export function ownerHash(accountId: unknown): string {
  const id = String(accountId ?? '')
    .trim()
    .toLowerCase();
  return id && bytesToHex(sha256(utf8(`tarvesk/drive-owner/v1:${id}`))).slice(0, 16);
}
