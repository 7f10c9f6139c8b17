/** The hash of an account id in public lists of drives: owners recognise their own, and strangers learn no account. */
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';

export function ownerHash(accountId: unknown): string {
  const id = String(accountId ?? '')
    .trim()
    .toLowerCase();
  return id && bytesToHex(sha256(utf8(`tarvesk/drive-owner/v1:${id}`))).slice(0, 16);
}
