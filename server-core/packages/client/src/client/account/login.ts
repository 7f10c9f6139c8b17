/** Registration and login: every device of an account ends up with the same identity, from the stored key backup. */
import { AppError } from '@tarvesk/basics';
import { derivePasswordKeys, type PasswordKeys } from '@tarvesk/crypto';
import { CLIENT, type Fields, textOr } from '@tarvesk/wire';
import { AUTH_UPGRADE_PATH, CONFIG_PATH } from '../net/paths.ts';
import { codeOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import { replaceBackup } from './key-backup.ts';
import { assertNewPassword, assertPassword, inEitherForm, inOneForm } from './password.ts';
import type { Account, AccountMembers, AccountSecret, LoginReply, PasswordOptions } from './types.ts';

const REGISTER = `${CLIENT}register`;
const LOGIN = `${CLIENT}login`;

/** A homeserver that only claims the old scheme would get the password, and with it every key. */
export function assertPasswordMayTravel(options: PasswordOptions | undefined): void {
  if (!options?.neverSendPassword) return;
  const text = 'Сервер требует сам пароль, а не ключ из него. Вход остановлен';
  throw new AppError(text, { code: 'password-would-travel' });
}

/** Takes over the session that a reply opens. A success without a token comes from something else on the way. */
export function enterSession(c: Client, reply: Fields, account: 'new' | 'known', authV: 1 | 2): void {
  const token = textOr(reply.token, '');
  if (!token) throw new AppError('Сервер не выдал сессию', { code: 'server-error' });
  c.token = token;
  c.net.isAuthLost = false;
  c.isAdmin = reply.isAdmin === true;
  // What was proven counts, not what is claimed: else a homeserver could ask for the password later, or hide that it got it.
  c.authV = authV;
  c.delivery.position.signIn(account);
}

type OpenBackup = (blob: string) => AccountSecret;

export function login(c: Client) {
  /** Says whether the account's own keys are in place, when the homeserver holds a backup of them. */
  function restoreKeys(reply: LoginReply, open: OpenBackup, renew: (() => void) | null): void {
    const blob = textOr(reply.keyBackup, '');
    if (!blob) return;
    try {
      c.account.importSecret(open(blob));
      reply.keysRestored = true;
    } catch {
      // Another password sealed it. The login stands, but fresh keys must not replace the stored ones.
      c._keysMissing = renew === null;
      reply.keysRestored = renew !== null;
      renew?.();
    }
  }

  async function post(path: string, credentials: object): Promise<LoginReply> {
    const body = { userId: c.userId, publicBundle: c.preKeys?.publicBundle, ...credentials };
    const reply = await c._post(path, body, false);
    const authV = 'authKey' in credentials ? 2 : 1;
    enterSession(c, reply, path === REGISTER ? 'new' : 'known', authV);
    return { ...reply, authV };
  }

  /** A device that was signed in stays the one that it was, and has the account's keys. */
  async function signIn(credentials: object, open: OpenBackup): Promise<LoginReply> {
    const hadKeys = c.token !== null && !c._keysMissing;
    const reply = await post(LOGIN, { ...credentials, formerToken: c.token ?? undefined });
    restoreKeys(reply, open, hadKeys ? () => void replaceBackup(c, credentials) : null);
    return reply;
  }

  const loginByPassword = (password: string, open: OpenBackup) =>
    signIn({ password, keyBackup: c.account.makeBackup(password) }, open);

  /** An account of the old scheme proves its password once and moves to the derived key. */
  async function loginAndUpgrade(password: string, keys: PasswordKeys): Promise<LoginReply> {
    const reply = await loginByPassword(password, (blob) =>
      c.account.openAnyBackup(blob, password, keys.wrapKey),
    );
    if (reply.keysRestored === false) return reply;
    try {
      const keyBackup = c.account.makeBackupV2(keys.wrapKey);
      await c._post(AUTH_UPGRADE_PATH, { password, authKey: keys.authKey, keyBackup });
    } catch {
      // `needsAuthUpgrade` tells the host later.
      return reply;
    }
    c.authV = 2;
    return Object.assign(reply, { authV: 2, upgraded: true as const });
  }

  async function enter(password: string, options: PasswordOptions | undefined): Promise<LoginReply> {
    const onlyV2 = c.authV === 2;
    if (!(await c.account.offersAuthV2())) {
      assertPasswordMayTravel(options);
      return loginByPassword(password, (blob) => c.account.openBackup(password, blob));
    }
    const keys = await derivePasswordKeys(password, c.userId);
    try {
      return await signIn(
        { authKey: keys.authKey, keyBackup: c.account.makeBackupV2(keys.wrapKey) },
        (blob) => c.account.openAnyBackup(blob, password, keys.wrapKey),
      );
    } catch (error) {
      if (onlyV2 || codeOf(error) !== 'auth-v1') throw error;
    }
    assertPasswordMayTravel(options);
    return loginAndUpgrade(password, keys);
  }

  return {
    async register(typed, { inviteCode, ...options } = {}) {
      const password = inOneForm(typed);
      assertPassword(password);
      if (!(await c.account.offersAuthV2())) {
        assertPasswordMayTravel(options);
        return post(REGISTER, { password, inviteCode, keyBackup: c.account.makeBackup(password) });
      }
      if (password.length < 8) {
        // Hosts sign in when the name is taken, which is told first: that account may be older than this rule.
        await c._post(REGISTER, { userId: c.userId, inviteCode }, false);
        assertNewPassword(password);
      }
      const { authKey, wrapKey } = await derivePasswordKeys(password, c.userId);
      return post(REGISTER, { authKey, inviteCode, keyBackup: c.account.makeBackupV2(wrapKey) });
    },

    login: (typed, options) => inEitherForm(typed, (password) => enter(password, options)),

    account: {
      async offersAuthV2() {
        if (c.authV === 2) return true;
        if (c.account.hasAuthV2 !== undefined) return c.account.hasAuthV2;
        // A failure is raised, and an empty document is none: taken for "no", they would make the password travel.
        const config = await c._get(CONFIG_PATH);
        if (Object.keys(config).length === 0)
          throw new AppError('Сервер не отдал свою конфигурацию', { code: 'server-error' });
        c.account.hasAuthV2 = Boolean(config.authV2);
        return c.account.hasAuthV2;
      },
    },
  } satisfies Partial<AccountMembers> & { account: Partial<Account> };
}
