/** The accounts of this server's users, and the login credentials in them. */
import { type StoreCore, textOrNull } from '../database/core.ts';
import {
  type AccountRecord,
  type Credential,
  type PhraseCredential,
  readAccount,
  updateAccount,
} from './account-record.ts';

type NewAccount = Credential & Partial<AccountRecord>;

export const accountOps = (core: StoreCore) => {
  const getAccount = (userId: string) => readAccount(core, userId);
  const _updateAccount = (userId: string, patch: Partial<AccountRecord>) =>
    updateAccount(core, userId, patch);

  return {
    getAccount,
    _updateAccount,

    /** Replaces an account of that id: callers make sure right before that there is none. */
    createAccount(userId: string, record: NewAccount): void {
      const createdAt = core.now();
      core._tx(() => {
        core._run`REPLACE INTO accounts (userId, data, isAdmin, createdAt, updatedAt) VALUES (${userId},
          ${JSON.stringify({ ...record, createdAt })}, ${record.isAdmin ? 1 : 0}, ${createdAt}, ${createdAt})`;
        core._run`INSERT OR IGNORE INTO wallets (userId, balance, tx) VALUES (${userId}, 0, '[]')`;
      });
    },

    hasAccount: (userId: string): boolean => core._has`SELECT 1 FROM accounts WHERE userId = ${userId}`,

    setPassword(userId: string, credential: Credential & Pick<AccountRecord, 'authV'>): void {
      _updateAccount(userId, credential);
    },

    setSeedCred(userId: string, seedCred: PhraseCredential | null): void {
      _updateAccount(userId, { seedCred });
    },

    getSeedCred: (userId: string): PhraseCredential | null => getAccount(userId)?.seedCred ?? null,

    setAdmin: (userId: string, flag: unknown): boolean => _updateAccount(userId, { isAdmin: Boolean(flag) }),

    listAdmins: (): string[] => core._texts`SELECT userId FROM accounts WHERE isAdmin = 1`,

    /** Any account, to see which domain the database belongs to. */
    someAccount: (): string | null => textOrNull(core._get`SELECT userId FROM accounts LIMIT 1`?.userId),

    countAccounts: (): number => core._number`SELECT count(*) FROM accounts`,
  };
};
