/** Keys made from what a person types. */
import { bytesToHex, utf8 } from './bytes.ts';
import { hkdf, scryptKey } from './primitives.ts';

const COST = { N: 32768, r: 8, p: 1 };

/** The key of the first backup scheme, of backup files and of backups under a recovery phrase. */
export const deriveKeyFromPassword = (password: string, userId: string): Uint8Array =>
  scryptKey(utf8(String(password)), utf8(`tarvesk/keybackup:${userId}`), COST, 32);

/** `authKey` is shown to the homeserver in place of the password; it does not give `wrapKey`, which seals the backup. */
export function derivePasswordKeys(
  password: string,
  userId: string,
): { authKey: string; wrapKey: Uint8Array } {
  const master = scryptKey(utf8(String(password)), utf8(`tarvesk/pw-v2:${userId}`), COST, 32);
  const salt = utf8(userId);
  return {
    authKey: bytesToHex(hkdf(master, salt, 'tarvesk/auth-v2', 32)),
    wrapKey: hkdf(master, salt, 'tarvesk/wrap-v2', 32),
  };
}
