/** Creates accounts. */

import { AppError } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { textEqual } from '@tarvesk/crypto/bytes';
import type { Services } from '../services.ts';
import { createCredentials, isKey64, type Secrets } from './credentials.ts';
import { userPays } from './intake.ts';
import { guessFrom } from './lockout.ts';
import type { AccountNeeds } from './needs.ts';
import { hashPasswordAsync } from './password.ts';
import { newToken } from './tokens.ts';
import { parseUserId } from './user-id.ts';
import { assertWeight } from './weight.ts';

/** Keys that the app has made. The server stores both as they are. */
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

function assertKeys({ publicBundle, keyBackup }: PublishedKeys): void {
  assertWeight(publicBundle, 'bundle');
  assertWeight(keyBackup, 'ownCopy');
}

export function storeKeys(
  store: Pick<Services['store'], 'putUser' | 'putKeyBackup'>,
  userId: string,
  keys: PublishedKeys,
): void {
  assertKeys(keys);
  const { publicBundle, keyBackup } = keys;
  if (publicBundle) store.putUser(userId, publicBundle);
  if (keyBackup) store.putKeyBackup(userId, keyBackup);
}

export function createRegistration(needs: AccountNeeds) {
  const { cfg, store, lockout, intake } = needs;
  const { isOurDomain, isFatherBot, fatherBot, adminSet } = needs.rules;
  const { assertUnlocked } = createCredentials(needs);

  function assertOpen(userId: string, domain: string, ip: string, inviteCode: unknown): void {
    if (!isOurDomain(domain)) {
      throw new AppError(`Домен ${domain} не обслуживается этим сервером`, {
        status: 403,
        code: 'other-domain',
      });
    }
    const expected = cfg.registrationInviteCode;
    if (!expected) return;
    // Apps also ask for a new account when somebody only signs in. They send no invite code then, and that doesn't
    // count as a wrong one.
    if (typeof inviteCode === 'string' && inviteCode) {
      const guess = guessFrom(ip, 'invite', userId);
      assertUnlocked(guess);
      if (textEqual(inviteCode, expected)) return;
      lockout.fail(guess);
    }
    throw new AppError('Требуется корректный инвайт-код', { status: 403, code: 'invite-needed' });
  }

  function assertFree(userId: string): void {
    // Only one bot of a server makes other bots. Its name is taken on all domains of the server, since people would
    // trust a stranger who has it.
    const isTaken = store.hasAccount(userId) || (isFatherBot(userId) && userId !== fatherBot);
    if (isTaken) throw new AppError('Имя уже занято', { status: 409, code: 'name-taken' });
    if (store.getTombstone(userId)) {
      throw new AppError('Это имя занять нельзя: такой аккаунт был удалён', {
        status: 409,
        code: 'name-retired',
      });
    }
  }

  return async ({ password, authKey, inviteCode, ...fields }: SignUp, ip: string): Promise<SignedUp> => {
    if (!cfg.registrationEnabled) {
      throw new AppError('Регистрация на этом сервере отключена администратором', {
        status: 403,
        code: 'sign-up-off',
      });
    }
    const { localpart, domain } = parseUserId(fields.userId);
    const userId = `${localpart}:${domain}`;
    assertOpen(userId, domain, ip, inviteCode);
    assertFree(userId);
    assertKeys(fields);

    const authV = isKey64(authKey) ? 2 : 1;
    const secret = authV === 2 ? authKey : password;
    // All sign-ups from a network wait in one line. If each name had its own, somebody could invent many names and keep
    // everybody else waiting.
    const credential = await lockout.inTurn([...networkOf(ip), ''], () => {
      assertFree(userId);
      return hashPasswordAsync(secret);
    });
    // Somebody else may have taken the name while the credential was hashed.
    assertFree(userId);

    const isAdmin = adminSet.has(userId);
    const token = newToken();
    store._tx(() => {
      // New accounts of one network share a part of the disk. With an invite code each has its own part: the operator
      // knows these people, and a school or family shares its network.
      const network = cfg.registrationInviteCode ? undefined : store.networkName(ip);
      store.createAccount(userId, { ...credential, isAdmin, authV, network });
      intake.records.take(userPays(userId), fields);
      if (cfg.welcomeTovels > 0) store.credit(userId, cfg.welcomeTovels, { kind: 'welcome' });
      storeKeys(store, userId, fields);
      store.putToken(token, userId);
    });
    return { userId, token, isAdmin, authV };
  };
}
