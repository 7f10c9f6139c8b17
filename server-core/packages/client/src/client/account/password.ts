/** Changing the password, and moving an account to the scheme in which the password stays on the device. */
import { AppError } from '@tarvesk/basics';
import { derivePasswordKeys } from '@tarvesk/crypto';
import { CLIENT, type Fields } from '@tarvesk/wire';
import { AUTH_UPGRADE_PATH } from '../net/paths.ts';
import { codeOf, statusOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import { assertOwnKeys } from './key-backup.ts';
import { asOnlyLogin } from './only-login.ts';
import type { AccountMembers } from './types.ts';

const CHANGE = `${CLIENT}change-password`;

/** Only the client can refuse one: the homeserver and the file get what is derived from it. */
export function assertPassword(password: string): void {
  if (!password) throw new AppError('Нужен пароль', { code: 'password-too-short' });
}

/** For accounts. */
export function assertNewPassword(password: string): void {
  if (typeof password === 'string' && password.length >= 8) return;
  throw new AppError('Новый пароль должен быть не короче 8 символов', { code: 'password-too-short' });
}

/** Some keyboards write a letter and its accent as one sign, others as two: both are the same password. */
export const inOneForm = (password: string): string => `${password ?? ''}`.normalize();

/** For a password that is there already: earlier versions took it as it was typed. */
export async function inEitherForm<Result>(
  typed: string,
  prove: (password: string) => Promise<Result>,
): Promise<Result> {
  const password = inOneForm(typed);
  return prove(password).catch((error: unknown) => {
    if (password === typed || statusOf(error) !== 401) throw error;
    return prove(typed);
  });
}

/** The account's scheme by the homeserver's word; undefined when the answer names none. */
export async function askAuthV(c: Client): Promise<1 | 2 | undefined> {
  const { authV } = await c._get(`${CLIENT}auth-status`);
  if (authV === 1 || authV === 2) c.authV = authV;
  return c.authV;
}

export function password(c: Client) {
  function send({ keyBackup, ...secrets }: Fields) {
    const change = () => c._post(CHANGE, { ...secrets, keyBackup });
    return secrets.revokeOthers ? asOnlyLogin(c, secrets, change) : change();
  }

  async function changeV2(oldPassword: string, newPassword: string, revokeOthers: boolean) {
    const { authKey: oldAuthKey } = await derivePasswordKeys(oldPassword, c.userId);
    const { authKey: newAuthKey, wrapKey } = await derivePasswordKeys(newPassword, c.userId);
    const keyBackup = c.account.makeBackupV2(wrapKey);
    const body = { newAuthKey, deviceId: c.deviceId, keyBackup, revokeOthers };
    const known = c.authV;
    const reply = await send({ ...body, oldAuthKey }).catch((error: unknown) => {
      if (known === 2 || codeOf(error) !== 'auth-v1') throw error;
      return send({ ...body, oldPassword });
    });
    c.authV = 2;
    return reply;
  }

  const changeV1 = (oldPassword: string, newPassword: string, revokeOthers: boolean) =>
    send({
      oldPassword,
      newPassword,
      deviceId: c.deviceId,
      keyBackup: c.account.makeBackup(newPassword),
      revokeOthers,
    });

  return {
    async needsAuthUpgrade() {
      if (c.authV === 2 || !c.token) return false;
      try {
        return (await c.account.offersAuthV2()) && (await askAuthV(c)) !== 2;
      } catch {
        // Asked again at the next start.
        return false;
      }
    },

    async upgradeAuth(typed) {
      assertOwnKeys(c);
      const reply = await inEitherForm(typed, async (password) => {
        const { authKey, wrapKey } = await derivePasswordKeys(password, c.userId);
        const keyBackup = c.account.makeBackupV2(wrapKey);
        return c._post(AUTH_UPGRADE_PATH, { password, authKey, keyBackup });
      });
      c.authV = 2;
      return reply;
    },

    async changePassword(oldTyped, newTyped, { revokeOthers = true } = {}) {
      const newPassword = inOneForm(newTyped);
      assertNewPassword(newPassword);
      assertOwnKeys(c);
      const change = (await c.account.offersAuthV2()) ? changeV2 : changeV1;
      try {
        return await inEitherForm(oldTyped, (password) => change(password, newPassword, revokeOthers));
      } catch (error) {
        if (error instanceof Error && error.message.includes('больше суток')) {
          Object.assign(error, { code: 'device-too-new' });
        }
        throw error;
      }
    },
  } satisfies Partial<AccountMembers>;
}
