/** The account record, which the login operations and the backup pointers both change. */
import { readJson, type StoreCore } from '../database/core.ts';

export interface Credential {
  salt: string;
  hash: string;
}

export interface PhraseCredential extends Credential {
  at?: number;
  /** The id of the login that set it, and since when that was there; absent: the same. */
  by?: number | undefined;
  since?: number;
  /** When a login has recovered the account with it that was there for long, its id, and since when it was. */
  cameBack?: { at: number; by?: number; since: number };
}

export interface PendingDeletion {
  requestedAt: number;
  /** The id of the login that asked for it. */
  by?: number;
  /** When the account is erased. */
  at: number;
  rooms?: { roomId: string; action: 'transfer' | 'auto' | 'delete'; to?: string }[];
  remoteRooms?: string[];
  /** Decided by an administrator: the user is shut out. With the name of one whose login was new, it ends with that login. */
  byAdmin?: true | string;
}

export interface AccountRecord extends Credential {
  /** 1 (also when absent): the credential is the password; 2: the key that the client derives from it. */
  authV?: 1 | 2;
  isAdmin?: boolean;
  createdAt: number;
  updatedAt?: number;
  /** Named by `networkName`: the one in which it was made, if anybody could make one. */
  network?: string;
  /** Credential of the recovery phrase. */
  seedCred?: PhraseCredential | null;
  /** The account's wallet public key. */
  tovelPub?: string;
  /** The copy of the keys is still sealed under the password that a recovery has replaced. */
  isKeyBackupStale?: boolean;
  deletion?: PendingDeletion | null;
  legacy?: Record<string, unknown> | null;
  driveManifest?: unknown;
  driveManifestFav?: unknown;
}

export const readAccount = (core: StoreCore, userId: string): AccountRecord | null =>
  readJson(core._get`SELECT data FROM accounts WHERE userId = ${userId}`?.data, null);

/** Merges the patch's top-level fields over the record; false when there is no account. */
export function updateAccount(core: StoreCore, userId: string, patch: Partial<AccountRecord>): boolean {
  const account = readAccount(core, userId);
  if (!account) return false;
  const updated = { ...account, ...patch, updatedAt: core.now() };
  core._run`UPDATE accounts SET data = ${JSON.stringify(updated)}, isAdmin = ${updated.isAdmin ? 1 : 0},
    updatedAt = ${updated.updatedAt} WHERE userId = ${userId}`;
  return true;
}
