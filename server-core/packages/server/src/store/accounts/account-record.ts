/** The record of an account. Operations of several files change it, and all of them do so by `updateAccount`. */
import { readJson, type StoreCore } from '../database/core.ts';

export interface Credential {
  salt: string;
  hash: string;
}

export interface PhraseCredential extends Credential {
  /** When the phrase was set. */
  at?: number;
  /** Set when a new device has set the phrase. The phrase opens the account only from this time on. */
  opensAt?: number;
}

export interface PendingDeletion {
  requestedAt: number;
  /** When the account will be erased. */
  at: number;
  rooms?: { roomId: string; action: 'transfer' | 'auto' | 'delete'; to?: string }[];
  remoteRooms?: string[];
  /** Set when an administrator has decided to delete the account. */
  byAdmin?: true;
}

export interface AccountRecord extends Credential {
  /** 1, or nothing, means that the credential is the password itself; 2 means the key that clients derive from it. */
  authV?: 1 | 2;
  isAdmin?: boolean;
  createdAt: number;
  updatedAt?: number;
  /** The short name of the network in which the account was made. Missing if registration needed an invitation code. */
  network?: string;
  /** The credential of the recovery phrase. */
  seedCred?: PhraseCredential | null;
  /** The account's wallet public key. */
  tovelPub?: string;
  deletion?: PendingDeletion | null;
  legacy?: Record<string, unknown> | null;
  driveManifest?: unknown;
  driveManifestFav?: unknown;
}

export const readAccount = (core: StoreCore, userId: string): AccountRecord | null =>
  readJson(core._get`SELECT data FROM accounts WHERE userId = ${userId}`?.data, null);

/** Replaces the given fields of the record. False when there is no account. */
export function updateAccount(core: StoreCore, userId: string, patch: Partial<AccountRecord>): boolean {
  const account = readAccount(core, userId);
  if (!account) return false;
  const updated = { ...account, ...patch, updatedAt: core.now() };
  core._run`UPDATE accounts SET data = ${JSON.stringify(updated)}, isAdmin = ${updated.isAdmin ? 1 : 0},
    updatedAt = ${updated.updatedAt} WHERE userId = ${userId}`;
  return true;
}
