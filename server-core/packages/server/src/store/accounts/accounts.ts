/** Accounts, with the credentials for signing in. */
import { DAY_MS } from '@tarvesk/basics';
import { num, type StoreCore, textOrNull } from '../database/core.ts';
import { remembering } from '../database/remembering.ts';
import {
  type AccountRecord,
  type Credential,
  type PhraseCredential,
  readAccount,
  updateAccount,
} from './account-record.ts';

type NewAccount = Credential & Partial<AccountRecord>;

const MAX_KNOWN = 100_000;
/**
 * Accounts younger than this share the disk space of one user if they were made in the same network. Otherwise somebody
 * could fill the disk with many new accounts.
 */
const NEW_MS = 30 * DAY_MS;

export const accountOps = (core: StoreCore) => {
  /** When and in which network an account was made. Cached, since every message asks about its sender and recipient. */
  const originOf = remembering(core, {
    name: 'accounts_changed',
    tables: ['accounts'],
    max: MAX_KNOWN,
    read(userId: string) {
      const row = core._get`SELECT data ->> 'network' AS network, createdAt FROM accounts WHERE userId = ${userId}`;
      return row ? { network: textOrNull(row.network), since: num(row.createdAt) } : null;
    },
  });

  const getAccount = (userId: string) => readAccount(core, userId);
  const _updateAccount = (userId: string, patch: Partial<AccountRecord>) =>
    updateAccount(core, userId, patch);

  return {
    getAccount,
    _updateAccount,

    /** Creates an account. Callers make sure that there is none with this id: it would be replaced. */
    createAccount(userId: string, record: NewAccount): void {
      const createdAt = core.now();
      core._tx(() => {
        core._run`REPLACE INTO accounts (userId, data, isAdmin, createdAt, updatedAt) VALUES (${userId},
          ${JSON.stringify({ ...record, createdAt })}, ${record.isAdmin ? 1 : 0}, ${createdAt}, ${createdAt})`;
        core._run`INSERT OR IGNORE INTO wallets (userId, balance, tx) VALUES (${userId}, 0, '[]')`;
      });
    },

    hasAccount: (userId: string): boolean => originOf(userId) !== null,

    /**
     * The network in which a new account was made. Null for older accounts: otherwise all pupils of a school would
     * share one user's disk space for ever.
     */
    cameFrom(userId: string): string | null {
      const { network = null, since = 0 } = originOf(userId) ?? {};
      return Math.abs(core.now() - since) < NEW_MS ? network : null;
    },

    setPassword(userId: string, credential: Credential & Pick<AccountRecord, 'authV'>): void {
      _updateAccount(userId, credential);
    },

    setSeedCred(userId: string, seedCred: PhraseCredential | null): void {
      _updateAccount(userId, { seedCred });
    },

    getSeedCred: (userId: string): PhraseCredential | null => getAccount(userId)?.seedCred ?? null,

    setAdmin: (userId: string, flag: unknown): boolean => _updateAccount(userId, { isAdmin: Boolean(flag) }),

    listAdmins: (): string[] => core._texts`SELECT userId FROM accounts WHERE isAdmin = 1`,

    /** The domains of all accounts and rooms. A room may outlive the accounts of its domain. */
    ownDomains: (): string[] =>
      core._texts`SELECT DISTINCT substr(id, instr(id, ':') + 1)
        FROM (SELECT userId AS id FROM accounts UNION ALL SELECT id FROM rooms)`,

    countAccounts: (): number => core._number`SELECT count(*) FROM accounts`,
  };
};
