/** Creates accounts. */

import { AppError } from '@tarvesk/basics';
import { textEqual } from '@tarvesk/crypto/bytes';
import type { Services } from '../services.ts';
import { isKey64, type Secrets } from './credentials.ts';
import { hashPasswordAsync } from './password.ts';
import { newToken } from './tokens.ts';
import { parseUserId } from './user-id.ts';
import { assertWeight } from './weight.ts';

/** Made by the app; the server keeps both as they are. */
export interface PublishedKeys {
  publicBundle?: unknown;
  keyBackup?: unknown;
}

interface SignUp extends Secrets, PublishedKeys {
  userId?: unknown;
  inviteCode?: unknown;
}

interface SignedUp {
  userId: string;
  token: string;
  isAdmin: boolean;
  authV: 1 | 2;
}

export function storeKeys(
  store: Pick<Services['store'], 'putUser' | 'putKeyBackup'>,
  userId: string,
  { publicBundle, keyBackup }: PublishedKeys,
): void {
  assertWeight(publicBundle, 'bundle');
  assertWeight(keyBackup, 'ownCopy');
  if (publicBundle) store.putUser(userId, publicBundle);
  if (keyBackup) store.putKeyBackup(userId, keyBackup);
}

export function createRegistration({
  cfg,
  store,
  rules: { isOurDomain, adminSet },
}: Pick<Services, 'cfg' | 'store' | 'rules'>) {
  function assertOpen(domain: string, inviteCode: unknown): void {
    if (!isOurDomain(domain)) {
      throw new AppError(`Домен ${domain} не обслуживается этим сервером`, { status: 403 });
    }
    const expected = cfg.registrationInviteCode;
    if (expected && !(typeof inviteCode === 'string' && textEqual(inviteCode, expected))) {
      throw new AppError('Требуется корректный инвайт-код', { status: 403 });
    }
  }

  function assertFree(userId: string): void {
    if (store.hasAccount(userId)) throw new AppError('Имя уже занято', { status: 409 });
    if (store.getTombstone(userId)) {
      throw new AppError('Это имя занять нельзя: такой аккаунт был удалён', {
        status: 409,
        code: 'name-retired',
      });
    }
  }

  return async ({ password, authKey, inviteCode, ...fields }: SignUp): Promise<SignedUp> => {
    if (!cfg.registrationEnabled) {
      throw new AppError('Регистрация на этом сервере отключена администратором', { status: 403 });
    }
    const { localpart, domain } = parseUserId(fields.userId);
    const userId = `${localpart}:${domain}`;
    assertOpen(domain, inviteCode);
    assertFree(userId);

    const authV = isKey64(authKey) ? 2 : 1;
    const credential = await hashPasswordAsync(authV === 2 ? authKey : password);
    // Somebody else may have taken the name while the credential was hashed.
    assertFree(userId);

    const isAdmin = adminSet.has(userId);
    const token = newToken();
    store._tx(() => {
      store.createAccount(userId, { ...credential, isAdmin, authV });
      if (cfg.welcomeTovels > 0) store.credit(userId, cfg.welcomeTovels, { kind: 'welcome' });
      storeKeys(store, userId, fields);
      store.putToken(token, userId);
    });
    return { userId, token, isAdmin, authV };
  };
}
