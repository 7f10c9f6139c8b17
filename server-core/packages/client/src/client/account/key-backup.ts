/** The account's identity as one secret object, and the two sealed forms in which the homeserver keeps it. */
import { AppError, DAY_MS } from '@tarvesk/basics';
import { deriveKeyFromPassword, isOlderKey, keyMadeAt, openJSON, sealJSON } from '@tarvesk/crypto';
import { CLIENT, fieldsOf } from '@tarvesk/wire';
import { loadPrivateState, pairFromHex, saveKeys } from '../state/codec.ts';
import type { Client } from '../types/client.ts';
import type { Account, AccountSecret } from './types.ts';

const V2 = 'v2:';
const MAX_FORMER = 5;

/** What opened under the right key was written by this account: only a missing part is worth a check. */
export function openSecret(key: Uint8Array, blob: string): AccountSecret {
  const secret = fieldsOf(openJSON(key, blob));
  for (const part of ['pgp', 'identityKey', 'publicBundle', 'privateState']) {
    if (!secret[part]) throw new AppError('Копия ключей аккаунта неполна', { code: 'damaged' });
  }
  return secret as unknown as AccountSecret;
}

/** For whatever stores a copy of the keys: it would take the place of the only good one. */
export function assertOwnKeys(c: Client): void {
  if (c._keysMissing)
    throw new AppError('Сначала восстановите ключи аккаунта фразой или файлом копии', {
      code: 'keys-missing',
    });
}

export const KEY_BACKUP = `${CLIENT}key-backup`;

/**
 * Puts this device's keys in the place of what the homeserver has: `credentials` holds the new backup. It is sent until the
 * homeserver answers, which then ends the logins of devices with other keys.
 */
export const replaceBackup = (c: Client, credentials: object): Promise<void> =>
  c.net.outbox.add({
    path: KEY_BACKUP,
    body: { ...credentials, publicBundle: c.preKeys?.publicBundle },
    ...('password' in credentials && { secret: true }),
  });

/** Else its keys were made for an account that there may never be, or while those of the account were missing. */
export const holdsKeys = (c: Client): boolean => c.token !== null && !c._keysMissing;

/**
 * The one place that decides between the keys of a device (`isHolder`) and others that the user's secret has opened. Where a
 * homeserver has lost or hidden the account, a new device makes keys of its own: the older ones come back within a day, on all
 * devices. Later contacts rely on the new ones. `isStored`: the homeserver holds those that were found, else those of the device.
 * What was sealed under the others still opens.
 */
export function meetKeys(c: Client, found: AccountSecret, isHolder = holdsKeys(c), isStored = true): void {
  const own = c.account.exportSecret();
  if (isHolder && own.fingerprint === found.fingerprint) return;
  const { publicKey: stored } = (isStored ? found : own).pgp;
  const { publicKey: other } = (isStored ? own : found).pgp;
  const comesBack = isOlderKey(other, stored) && c.nowMs() - keyMadeAt(stored) < DAY_MS;
  const isTaken = !isHolder || comesBack !== isStored;
  if (isHolder) c.formerKeys = [...c.formerKeys, isTaken ? own : found].slice(-MAX_FORMER);
  if (isTaken) c.account.importSecret(found);
}

type BackupApi = Pick<Account, 'exportSecret' | 'importSecret' | 'adoptKeys' | 'credentials' | 'openBackup'>;

export const keyBackup = (c: Client): BackupApi => ({
  exportSecret() {
    const { identity, preKeys } = c;
    if (!identity || !preKeys)
      throw new AppError('Нет ключей аккаунта: сначала вызовите init()', { code: 'keys-missing' });
    return { pgp: identity.pgp, fingerprint: identity.fingerprint, ...saveKeys(identity, preKeys) };
  },

  importSecret({ pgp, fingerprint, identityKey, publicBundle, privateState }) {
    const { name, userId } = c;
    const preKeys = { publicBundle, privateState: loadPrivateState(privateState) };
    if (c.identity && c.identity.fingerprint !== fingerprint) {
      // Peers got nothing yet that they could open under this identity.
      c.ek.sharedTo = {};
      c._ak = null;
    }
    c.identity = { name, userId, pgp, fingerprint, identityKey: pairFromHex(identityKey) };
    c.preKeys = preKeys;
    c._keysMissing = false;
  },

  adoptKeys({ token, keysMissing, pgp, fingerprint, identityKey, publicBundle, privateState }) {
    if (!c.token || !token || keysMissing) return;
    const before = c.fingerprint;
    meetKeys(c, { pgp, fingerprint, identityKey, publicBundle, privateState }, holdsKeys(c), false);
    if (c.fingerprint !== before) c.account.renewBackup?.();
  },

  credentials(password, keys) {
    const secret = c.account.exportSecret();
    return keys
      ? { authKey: keys.authKey, keyBackup: V2 + sealJSON(keys.wrapKey, secret) }
      : { password, keyBackup: sealJSON(deriveKeyFromPassword(password, c.userId), secret) };
  },

  openBackup: (blob, password, keys) =>
    keys && blob.startsWith(V2)
      ? openSecret(keys.wrapKey, blob.slice(V2.length))
      : openSecret(deriveKeyFromPassword(password, c.userId), blob),
});
