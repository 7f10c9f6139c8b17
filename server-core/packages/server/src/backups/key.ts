/** The backup key, and what is sealed under it besides the copies: the server's own keys, without which its media stay sealed. */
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

/** By this and the domain alone, other homeservers give back the handle of the newest copy. */
export const mirrorToken = (key: string): string =>
  bytesToHex(sha256(utf8(`tarvesk/backup-handle/v1|${key}`)));

export const mirrorUser = (domain: string): string => `backup:${domain}`;
/** For each key another: a new server that was started in the place of a lost one doesn't write over its handle. */
export const mirrorSlot = (key: string): string => `db-${mirrorToken(mirrorToken(key)).slice(0, 16)}`;

/** Null when there is none, or it lies under another key. */
export function keptIdentity(store: Meta, key: string): string | null {
  try {
    const { n, ct } = fieldsOf(JSON.parse(store._meta('backup:identity') ?? ''));
    return Buffer.from(openChunk(hexToBytes(key), String(n), hexToBytes(String(ct)))).toString();
  } catch {
    return null;
  }
}

/**
 * A server whose file with keys is gone would make new ones, and never open its files on the drive again. A damaged file
 * is set aside. False when nothing was brought back.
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

/** Goes into every snapshot made after this. */
export function keepIdentity(store: Meta, key: string, identity: string): void {
  if (keptIdentity(store, key) === identity) return;
  const { n, ct } = sealChunk(hexToBytes(key), utf8(identity));
  store._meta('backup:identity', JSON.stringify({ n, ct: bytesToHex(ct) }));
}
