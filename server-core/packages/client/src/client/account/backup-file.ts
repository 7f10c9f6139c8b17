/** The account backup file: the identity under a password of its own. Whoever has both has the account. */
import { AppError } from '@tarvesk/basics';
import { deriveKeyFromPassword, sealJSON } from '@tarvesk/crypto';
import type { Client } from '../types/client.ts';
import { assertOwnKeys, openSecret } from './key-backup.ts';
import { assertPassword } from './password.ts';
import type { AccountBackupFile, AccountMembers, AccountSecret } from './types.ts';

export function openBackupBlob(
  filePassword: string,
  file: Partial<AccountBackupFile> | null | undefined,
): AccountSecret {
  if (!file?.userId || !file.blob)
    throw new AppError('Некорректный файл копии аккаунта', { code: 'damaged' });
  const key = deriveKeyFromPassword(filePassword, file.userId);
  try {
    return openSecret(key, file.blob);
  } catch (cause) {
    throw new AppError('Файл копии не открылся: неверный пароль или файл повреждён', {
      code: 'wrong-password',
      cause,
    });
  }
}

export const backupFile = (c: Client): Pick<AccountMembers, 'exportBackupBlob' | 'loginWithSecret'> => ({
  exportBackupBlob(filePassword) {
    assertOwnKeys(c);
    assertPassword(filePassword);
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
