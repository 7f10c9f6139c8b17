/** The password of a closed group: only a salt and a hash are kept, and travel to the owner's other devices. */
import { bytesToHex, randomHex, textEqual, utf8 } from './bytes.ts';
import { scryptKey } from './primitives.ts';

export interface GroupLockRecord {
  v: 1;
  salt: string;
  hash: string;
  /** Milliseconds since 1970. */
  at: number;
}

/** Hashes a group's password. The salt is used as hex text, and not as the bytes that the text stands for. */
export const groupLockHash = (password: string, saltHex: string): string =>
  bytesToHex(
    scryptKey(utf8(String(password)), utf8(`tarvesk/glock-v1:${saltHex}`), { N: 16384, r: 8, p: 1 }, 32),
  );

export function groupLockRecord(password: string): GroupLockRecord {
  const salt = randomHex(16);
  return { v: 1, salt, hash: groupLockHash(password, salt), at: Date.now() };
}

export function groupLockCheck(
  password: string,
  record: Partial<Pick<GroupLockRecord, 'salt' | 'hash'>> | null | undefined,
): boolean {
  if (!record?.salt || !record.hash) return false;
  return textEqual(groupLockHash(password, record.salt), record.hash);
}
