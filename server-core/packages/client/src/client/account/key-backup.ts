/** The account's identity as one secret object, and the two sealed forms in which the homeserver keeps it. */
import { AppError } from '@tarvesk/basics';
import { deriveKeyFromPassword, openJSON, sealJSON } from '@tarvesk/crypto';
import { CLIENT, fieldsOf } from '@tarvesk/wire';
import { loadPrivateState, pairFromHex, saveKeys } from '../state/codec.ts';
import type { Client } from '../types/client.ts';
import type { Account, AccountSecret } from './types.ts';

const V2 = 'v2:';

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

/** Replaces a stored backup that opens for nobody: `credentials` has the new one. It is sent until the homeserver answers. */
export const replaceBackup = (c: Client, credentials: object): Promise<void> =>
  c.net.outbox.add({
    path: KEY_BACKUP,
    body: credentials,
    ...('password' in credentials && { secret: true }),
  });

type BackupApi = Pick<Account, 'exportSecret' | 'importSecret' | 'credentials' | 'openBackup'>;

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
    // Peers got nothing yet that they could open under this identity.
    if (c.identity && c.identity.fingerprint !== fingerprint) c.ek.sharedTo = {};
    c.identity = { name, userId, pgp, fingerprint, identityKey: pairFromHex(identityKey) };
    c.preKeys = preKeys;
    c._keysMissing = false;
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
