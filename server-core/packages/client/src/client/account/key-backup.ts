/**
 * Seals the account's keys for the homeserver, and opens them again. The newer password scheme has a sealed form of its
 * own.
 */
import { AppError, DAY_MS } from '@tarvesk/basics';
import { deriveKeyFromPassword, isOlderKey, keyMadeAt, openJSON, sealJSON } from '@tarvesk/crypto';
import { CLIENT, fieldsOf } from '@tarvesk/wire';
import { loadAccount, saveKeys } from '../state/codec.ts';
import type { Client } from '../types/client.ts';
import type { Account, AccountSecret } from './types.ts';

const V2 = 'v2:';
const MAX_FORMER = 5;

/**
 * Opens a sealed copy of the account's keys, and looks only for missing parts: nobody but the user's own devices can
 * have sealed it.
 */
export function openSecret(key: Uint8Array, blob: string): AccountSecret {
  const secret = fieldsOf(openJSON(key, blob));
  for (const part of ['pgp', 'identityKey', 'publicBundle', 'privateState']) {
    if (!secret[part]) throw new AppError('Копия ключей аккаунта неполна', { code: 'damaged' });
  }
  return secret as unknown as AccountSecret;
}

/** Throws while this device lacks the account's own keys. A backup of the others would replace the only good one. */
export function assertOwnKeys(c: Client): void {
  if (c._keysMissing)
    throw new AppError('Сначала восстановите ключи аккаунта фразой или файлом копии', {
      code: 'keys-missing',
    });
}

export const KEY_BACKUP = `${CLIENT}key-backup`;

/**
 * Stores this device's keys on the homeserver, in place of the backup there. `credentials` holds the new backup. The
 * request is repeated until the homeserver answers. Devices that have other keys are then signed out.
 */
export const replaceBackup = (c: Client, credentials: object): Promise<void> =>
  c.net.outbox.add({
    path: KEY_BACKUP,
    body: { ...credentials, publicBundle: c.preKeys?.publicBundle },
    ...('password' in credentials && { secret: true }),
  });

/**
 * The account's keys, as this device has them. Null before the first sign-in, and while the account's own keys are
 * missing: the device then only has keys that it made for itself.
 */
export const ownKeys = (c: Client): AccountSecret | null =>
  c.token !== null && !c._keysMissing ? c.account.exportSecret() : null;

/**
 * Decides between two sets of keys of one account. There are two when the homeserver had lost the account, and a new
 * device then made keys of its own. Within a day the older keys come back on all devices. Later the newer ones stay,
 * since contacts rely on them by then. The other set is kept, and still opens what was sealed for it.
 */
export function meetKeys(c: Client, stored: AccountSecret, other: AccountSecret | null): void {
  if (!other) c.account.importSecret(stored);
  if (!other || other.fingerprint === stored.fingerprint) return;
  const { publicKey } = stored.pgp;
  const comesBack = isOlderKey(other.pgp.publicKey, publicKey) && c.nowMs() - keyMadeAt(publicKey) < DAY_MS;
  const [present, former] = comesBack ? [other, stored] : [stored, other];
  c.formerKeys = [...c.formerKeys, former].slice(-MAX_FORMER);
  if (present.fingerprint !== c.fingerprint) c.account.importSecret(present);
}

type BackupApi = Pick<Account, 'exportSecret' | 'importSecret' | 'adoptKeys' | 'credentials' | 'openBackup'>;

export const keyBackup = (c: Client): BackupApi => ({
  exportSecret() {
    const { identity, preKeys } = c;
    if (!identity || !preKeys)
      throw new AppError('Нет ключей аккаунта: сначала вызовите init()', { code: 'keys-missing' });
    return { pgp: identity.pgp, fingerprint: identity.fingerprint, ...saveKeys(identity, preKeys) };
  },

  importSecret(secret) {
    const before = c.fingerprint;
    loadAccount(c, secret);
    if (before && before !== c.fingerprint) {
      // Contacts have no epoch key from this identity yet, so all of them get one.
      c.ek.sharedTo = {};
      c._ak = null;
    }
    c._keysMissing = false;
  },

  adoptKeys({ token, keysMissing, pgp, fingerprint, identityKey, publicBundle, privateState }) {
    if (!c.token || !token || keysMissing) return;
    const before = c.fingerprint;
    const older = { pgp, fingerprint, identityKey, publicBundle, privateState };
    const own = ownKeys(c);
    if (own) meetKeys(c, own, older);
    else c.account.importSecret(older);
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
