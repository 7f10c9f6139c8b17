/** Makes and opens the account backup file. It holds the account's keys, sealed with a password of its own. */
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
  // Earlier versions sealed the file with the password exactly as it was typed.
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
      // The account has other keys by now. The file's keys are kept, since they still open the user's older files and
      // money.
      if (c.fingerprint !== secret.fingerprint) c.formerKeys = [...c.formerKeys, secret];
      return reply;
    }
    // The homeserver's key backup doesn't open with this password. The keys of the file take its place.
    c.account.importSecret(secret);
    // The homeserver gets the file's keys as well, else each further device would need the file. If the account has
    // other keys by now, its backup stays as it is.
    if ((await servedRoot(c, c.userId).catch(() => '')) === secret.fingerprint) c.account.renewBackup?.();
    return { ...reply, keysRestored: true };
  },
});
