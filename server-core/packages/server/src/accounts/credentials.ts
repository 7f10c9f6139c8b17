/** The one place where a login credential is checked, under the lockout that bounds guessing. */

import { AppError } from '@tarvesk/basics';
import { isHex64 } from '@tarvesk/crypto/bytes';
import { addressBlock } from '@tarvesk/platform';
import { LONGEST_ID } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import type { AccountRecord } from '../store/index.ts';
import type { Lock } from './lockout.ts';
import { type CredentialRecord, isLongEnough, verifyPasswordAsync } from './password.ts';

/** Either the password or the key that newer apps derive from it; both as they were sent. */
export interface Secrets {
  password?: unknown;
  authKey?: unknown;
}

export const upgradeRequired = () =>
  new AppError('Аккаунт переведён на новую защиту пароля — обновите приложение Тарвеск', {
    status: 426,
    code: 'upgrade-required',
  });

/** What callers send must not fill the memory of the lockout. */
const nameLock = (kind: string, userId: string): Lock => ({
  by: 'name',
  key: `${kind}:${userId.slice(0, LONGEST_ID)}`,
});
export const userLock = (userId: string): Lock => nameLock('u', userId);
export const phraseLock = (userId: string): Lock => nameLock('s', userId);
/** Who is signed in has tries of his own: no stranger uses them up. */
const ownLock = (userId: string): Lock => ({ by: 'caller', key: userId });
export const addressLock = (ip: string): Lock => ({ by: 'caller', key: addressBlock(ip) });

export const isKey64 = isHex64;

type Stored = Partial<CredentialRecord> | null | undefined;

interface ProofTexts {
  passwordNeeded: string;
  wrong: string;
}

/** Accounts of each scheme are proven by its own secret alone. */
export function assertScheme(
  account: AccountRecord | null,
  { password, authKey }: Secrets,
  passwordNeeded: string,
): void {
  if (account?.authV === 2 && !isKey64(authKey)) throw upgradeRequired();
  if (account && account.authV !== 2 && typeof password !== 'string') {
    throw new AppError(passwordNeeded, { status: 409, code: 'auth-v1' });
  }
}

/** The secret that takes the place of an older one, and its scheme. */
export function readNewSecret({ newAuthKey, newPassword }: { newAuthKey?: unknown; newPassword?: unknown }): {
  secret: string;
  authV: 1 | 2;
} {
  if (isKey64(newAuthKey)) return { secret: newAuthKey, authV: 2 };
  if (isLongEnough(newPassword)) return { secret: newPassword, authV: 1 };
  throw new AppError('Новый пароль должен быть не короче 8 символов', { status: 400 });
}

export const secretOf = (account: AccountRecord | null, { password, authKey }: Secrets): unknown =>
  account?.authV === 2 ? authKey : password;

export function createCredentials({
  store,
  lockout: { authLocked, authFail, inTurn },
}: Pick<Services, 'store' | 'lockout'>) {
  /** Throws 429 while one of the keys is locked. */
  function assertUnlocked(...locks: Lock[]): void {
    if (locks.some(authLocked))
      throw new AppError('Слишком много попыток. Подождите 15 минут', { status: 429 });
  }

  /** Whether `secret` fits the record that `read` finds. A failure counts against the caller, and against a name that exists. */
  async function fits(secret: unknown, read: () => Stored, caller: Lock, name?: Lock): Promise<boolean> {
    const locks = name ? [caller, name] : [caller];
    let checked: Stored;
    const matches = await inTurn(caller.key, () => {
      // Guesses sent all at once have waited here together; only the first ten get an answer.
      assertUnlocked(...locks);
      checked = read();
      return verifyPasswordAsync(secret, checked);
    });
    // Others may have guessed the same name meanwhile.
    assertUnlocked(...locks);
    // The credential may have been replaced meanwhile, and the old one must not open anything any more.
    if (matches && read()?.hash === checked?.hash) return true;
    authFail(caller);
    if (name && checked) authFail(name);
    return false;
  }

  /** Whether the caller knows the credential of the account's own scheme. */
  const ownerKnows = (userId: string, secrets: Secrets): Promise<boolean> =>
    fits(secretOf(store.getAccount(userId), secrets), () => store.getAccount(userId), ownLock(userId));

  return {
    assertUnlocked,
    fits,
    ownerKnows,
    /** Before what a stolen login alone must not do. Throws when the caller does not know the credential. */
    async proveOwner(userId: string, token: string, secrets: Secrets, { passwordNeeded, wrong }: ProofTexts) {
      assertUnlocked(ownLock(userId));
      assertScheme(store.getAccount(userId), secrets, passwordNeeded);
      if (!(await ownerKnows(userId, secrets))) throw new AppError(wrong, { status: 401 });
      assertLoginAlive({ store }, token);
    },
  };
}

/** The login may have been ended while its request waited: by a recovery, or by the revocation of its device. */
export function assertLoginAlive({ store }: Pick<Services, 'store'>, token: string): void {
  if (!store.getToken(token)) throw new AppError('Нужен токен', { status: 401 });
}

/** The same, and the credential that was proven may have been replaced: whoever did that must not be undone. */
export function assertStillOwner(
  needs: Pick<Services, 'store'>,
  { userId, token, hash, wrong }: { userId: string; token: string; hash: string | undefined; wrong: string },
): void {
  assertLoginAlive(needs, token);
  if (needs.store.getAccount(userId)?.hash !== hash) throw new AppError(wrong, { status: 401 });
}
