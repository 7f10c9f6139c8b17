/**
 * The backup key. The server's own keys lie in the database, sealed under it. Without them no media file can be opened.
 */
import { bytesToHex, hexToBytes, isHex64, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { readIfPresent, replaceFile, writeFileAtomic } from '@tarvesk/platform';
import { fieldsOf } from '@tarvesk/wire';
import { openChunk, sealChunk } from '../cold-tier/index.ts';
import { isIdentityText } from '../identity.ts';
import { keptSecret, type Store } from '../store/index.ts';

type Meta = Pick<Store, '_meta'>;

export const isBackupKey = isHex64;

export const backupKey = (store: Meta): string => keptSecret(store, 'backup:key');

/**
 * The token under which other homeservers keep the handles of the copies. It is made from the backup key, so that the
 * owner of the key can always ask for them.
 */
export const mirrorToken = (key: string): string =>
  bytesToHex(sha256(utf8(`tarvesk/backup-handle/v1|${key}`)));

export const mirrorUser = (domain: string): string => `backup:${domain}`;
/**
 * The place where other homeservers keep the handles for this backup key. A new server that replaces a lost one has
 * another key, and doesn't overwrite the lost server's handles.
 */
export const mirrorSlot = (key: string): string => `db-${mirrorToken(mirrorToken(key)).slice(0, 16)}`;

/**
 * Reads the server's own keys from the database. Null when there are none, or they are sealed under another backup
 * key.
 */
export function keptIdentity(store: Meta, key: string): string | null {
  try {
    const { n, ct } = fieldsOf(JSON.parse(store._meta('backup:identity') ?? ''));
    return Buffer.from(openChunk(hexToBytes(key), String(n), hexToBytes(String(ct)))).toString();
  } catch {
    return null;
  }
}

/**
 * Writes the file with the server's own keys anew if it is gone or damaged. With new keys the server could never open
 * its files on the drive again. False when nothing was brought back.
 */
export function bringBackIdentity(store: Meta, file: string, log: (line: string) => void): boolean {
  const present = readIfPresent(file);
  if (present !== undefined && isIdentityText(present)) return false;
  const key = store._meta('backup:key');
  const identity = isBackupKey(key) && keptIdentity(store, key);
  if (!identity || !isIdentityText(identity)) return false;
  if (present !== undefined) replaceFile(file, `${file}.damaged`);
  writeFileAtomic(file, identity);
  log(`⚠ ${file} ${present === undefined ? 'не было' : 'повреждён'}: ключи сервера взяты из базы`);
  return true;
}

/** Keeps the server's own keys in the database, so that every snapshot has them. */
export function keepIdentity(store: Meta, key: string, identity: string): void {
  if (keptIdentity(store, key) === identity) return;
  const { n, ct } = sealChunk(hexToBytes(key), utf8(identity));
  store._meta('backup:identity', JSON.stringify({ n, ct: bytesToHex(ct) }));
}
