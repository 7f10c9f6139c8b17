/** The account backup file: the identity under a password of its own. Whoever has both has the account. */
import { deriveKeyFromPassword, sealJSON } from '@tarvesk/crypto';
import type { Client } from '../types/client.ts';
import { assertOwnKeys, openSecret } from './key-backup.ts';
import type { AccountBackupFile, AccountMembers, AccountSecret } from './types.ts';

export function openBackupBlob(
  filePassword: string,
  file: Partial<AccountBackupFile> | null | undefined,
): AccountSecret {
  if (!file?.userId || !file.blob) throw new Error('Некорректный файл копии аккаунта');
  return openSecret(deriveKeyFromPassword(filePassword, file.userId), file.blob);
}

export const backupFile = (c: Client): Pick<AccountMembers, 'exportBackupBlob' | 'loginWithSecret'> => ({
  exportBackupBlob(filePassword) {
    assertOwnKeys(c);
    const secret = c.account.exportSecret();
    return {
      v: 1,
      kind: 'tarvesk-account-backup',
      userId: c.userId,
      baseUrl: c.baseUrl,
      fingerprint: secret.fingerprint,
      blob: sealJSON(deriveKeyFromPassword(filePassword, c.userId), secret),
    };
  },

  async loginWithSecret(accountPassword, secret, options) {
    c.account.importSecret(secret);
    const reply = await c.login(accountPassword, options);
    if (reply.keysRestored !== false) return reply;
    // The stored backup is lost to this password, but the file's keys are in place.
    c.account.importSecret(secret);
    return { ...reply, keysRestored: true };
  },
});
