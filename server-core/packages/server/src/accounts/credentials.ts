/** The one place where a login credential is checked, under the lockout that bounds guessing. */
import { AppError, addressBlock } from '@tarvesk/platform';
import type { Services } from '../services.ts';
import type { AccountRecord } from '../store/index.ts';
import { type CredentialRecord, verifyPasswordAsync } from './password.ts';

/** Either the password or the key that newer apps derive from it; both as they were sent. */
export interface Secrets {
  password?: unknown;
  authKey?: unknown;
}

export const UPGRADE_REQUIRED = {
  error: 'Аккаунт переведён на новую защиту пароля — обновите приложение Тарвеск',
  code: 'upgrade-required',
} as const;

/** No user id is longer: what else callers send must not fill the memory of the lockout. */
const MAX_USER_ID = 318;

export const userLock = (userId: string): string => `u:${userId.slice(0, MAX_USER_ID)}`;
export const phraseLock = (userId: string): string => `s:${userId.slice(0, MAX_USER_ID)}`;
export const addressLock = (ip: string): string => `ip:${addressBlock(ip)}`;

export const isKey64 = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);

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
  if (account?.authV === 2 && !isKey64(authKey)) {
    throw new AppError(UPGRADE_REQUIRED.error, { status: 426, code: UPGRADE_REQUIRED.code });
  }
  if (account && account.authV !== 2 && typeof password !== 'string') {
    throw new AppError(passwordNeeded, { status: 409, code: 'auth-v1' });
  }
}

interface Credentials {
  /** Throws 429 while one of the keys is locked. */
  assertUnlocked(...locks: string[]): void;
  /** Whether `secret` fits the record that `read` finds. A failure counts against each of the locks. */
  fits(secret: unknown, read: () => Stored, ...locks: string[]): Promise<boolean>;
  /** Whether the caller knows the credential of the account's own scheme. */
  ownerKnows(userId: string, secrets: Secrets): Promise<boolean>;
  /** Before what a stolen login alone must not do. Throws when the caller does not know the credential. */
  proveOwner(userId: string, token: string, secrets: Secrets, texts: ProofTexts): Promise<void>;
}

export const secretOf = (account: AccountRecord | null, { password, authKey }: Secrets): unknown =>
  account?.authV === 2 ? authKey : password;

export function createCredentials({
  store,
  lockout: { authLocked, authFail },
}: Pick<Services, 'store' | 'lockout'>): Credentials {
  function assertUnlocked(...locks: string[]): void {
    if (locks.some(authLocked))
      throw new AppError('Слишком много попыток. Подождите 15 минут', { status: 429 });
  }

  async function fits(secret: unknown, read: () => Stored, ...locks: string[]): Promise<boolean> {
    assertUnlocked(...locks);
    const checked = read();
    const matches = await verifyPasswordAsync(secret, checked);
    // Guesses sent all at once have passed the first test together; only the first ten get an answer.
    assertUnlocked(...locks);
    // The credential may have been replaced meanwhile, and the old one must not open anything any more.
    if (matches && read()?.hash === checked?.hash) return true;
    locks.forEach(authFail);
    return false;
  }

  const ownerKnows: Credentials['ownerKnows'] = (userId, secrets) =>
    fits(secretOf(store.getAccount(userId), secrets), () => store.getAccount(userId), userLock(userId));

  return {
    assertUnlocked,
    fits,
    ownerKnows,
    async proveOwner(userId, token, secrets, { passwordNeeded, wrong }) {
      assertUnlocked(userLock(userId));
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
