/** The account's identity as one secret object, and the two sealed forms in which the homeserver keeps it. */
import { AppError, DAY_MS } from '@tarvesk/basics';
import { deriveKeyFromPassword, isOlderKey, keyMadeAt, openJSON, sealJSON } from '@tarvesk/crypto';
import { CLIENT, fieldsOf } from '@tarvesk/wire';
import { loadAccount, saveKeys } from '../state/codec.ts';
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

/** The device's; null: they were made for an account that there may never be, or while those of the account were missing. */
export const ownKeys = (c: Client): AccountSecret | null =>
  c.token !== null && !c._keysMissing ? c.account.exportSecret() : null;

/**
 * The one place that decides between keys that the homeserver holds and others. Where it has lost or hidden the account, a new
 * device makes keys of its own: the older ones come back within a day, on all devices. Later contacts rely on the new ones.
 * What was sealed under the others still opens.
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
      // Peers got nothing yet that they could open under this identity.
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
