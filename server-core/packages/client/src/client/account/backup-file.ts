/** The account backup file: the identity under a password of its own. Whoever has both has the account. */
import { AppError } from '@tarvesk/basics';
import { deriveKeyFromPassword, sealJSON } from '@tarvesk/crypto';
import { servedRoot } from '../devices/registry.ts';
import type { Client } from '../types/client.ts';
import { assertOwnKeys, meetKeys, openSecret, ownKeys } from './key-backup.ts';
import { assertPassword, inOneForm } from './password.ts';
import type { AccountBackupFile, AccountMembers, AccountSecret } from './types.ts';

export function openBackupBlob(
  filePassword: string,
  file: Partial<AccountBackupFile> | null | undefined,
): AccountSecret {
  if (!file?.userId || !file.blob)
    throw new AppError('Некорректный файл копии аккаунта', { code: 'damaged' });
  let cause: unknown;
  // Earlier versions took the password as it was typed.
  for (const password of new Set([inOneForm(filePassword), filePassword])) {
    try {
      return openSecret(deriveKeyFromPassword(password, file.userId), file.blob);
    } catch (error) {
      cause = error;
    }
  }
  throw new AppError('Файл копии не открылся: неверный пароль или файл повреждён', {
    code: 'wrong-password',
    cause,
  });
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
      blob: sealJSON(deriveKeyFromPassword(inOneForm(filePassword), c.userId), secret),
    };
  },

  async loginWithSecret(accountPassword, secret, options) {
    meetKeys(c, secret, ownKeys(c));
    const reply = await c.login(accountPassword, options);
    if (reply.keysRestored !== false) {
      // The account has got other keys since: money and files under those of the file are still the user's.
      if (c.fingerprint !== secret.fingerprint) c.formerKeys = [...c.formerKeys, secret];
      return reply;
    }
    // The stored backup is lost to this password, but the file's keys are in place.
    c.account.importSecret(secret);
    // Each further device would need the file as well. If the account has got other keys since, the stored ones stay.
    if ((await servedRoot(c, c.userId).catch(() => '')) === secret.fingerprint) c.account.renewBackup?.();
    return { ...reply, keysRestored: true };
  },
});
