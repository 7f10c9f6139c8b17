/** The account on its homeserver: sign-in, password, recovery, deletion, legacy, site sign-in. */
import type { Json } from '../../util/read.ts';
import type { HexPair, PgpKeyPair, PublicBundle } from './keys.ts';
import type { SavedPrivateState } from './state.ts';

/** The account's identity as backups carry it. Device keys are never part of it. */
export interface AccountSecret {
  pgp: PgpKeyPair;
  fingerprint: string;
  identityKey: HexPair;
  publicBundle: PublicBundle;
  privateState: SavedPrivateState;
}

export interface AccountBackupFile {
  v: 1;
  kind: 'tarvesk-account-backup';
  userId: string;
  baseUrl: string;
  fingerprint: string;
  blob: string;
}

/** The homeserver's reply with what the client made of it. */
export type LoginReply = Json & {
  /** 1: the homeserver was sent the password itself. */
  authV?: 1 | 2;
  upgraded?: true;
  /**
   * False: a stored key backup exists and did not open. Recover the keys before publishing the device.
   * Absent: the homeserver says that it held none, and the keys of this object are the account's now.
   */
  keysRestored?: boolean;
};

export interface AccountApi {
  /** Whether the homeserver offers auth v2; unset until it has answered. */
  _authV2?: boolean;
  /** The stored key backup did not open: a new one must not replace it by the keys of this object. */
  _keysMissing?: boolean;

  register(password: string, options?: { inviteCode?: string }): Promise<Json>;
  login(password: string): Promise<LoginReply>;
  needsAuthUpgrade(): Promise<boolean>;
  upgradeAuth(password: string): Promise<Json>;
  changePassword(
    oldPassword: string,
    newPassword: string,
    options?: { revokeOthers?: boolean },
  ): Promise<Json>;
  _serverAuthV2(): Promise<boolean>;

  _exportSecret(): AccountSecret;
  _importSecret(secret: AccountSecret): void;
  _makeBackup(password: string): string;
  _makeBackupV2(wrapKey: Uint8Array): string;
  _openBackup(password: string, blob: string): AccountSecret;
  _openAnyBackup(blob: string, password: string, wrapKey: Uint8Array): AccountSecret;

  /** Resolves with the phrase, to be shown once. */
  enableSeedRecovery(password?: string | null): Promise<string>;
  /** `backupStored` false: the next login will not restore the keys; change the password once to store them. */
  recoverBySeed(phrase: string, newPassword: string): Promise<Json & { backupStored: boolean }>;
  _seedAuth(phrase: string): string;
  exportBackupBlob(filePassword: string): AccountBackupFile;
  loginWithSecret(accountPassword: string, secret: AccountSecret): Promise<LoginReply>;

  requestAccountDeletion(
    password: string,
    options?: { rooms?: unknown[]; remoteRooms?: string[] },
  ): Promise<Json>;
  cancelAccountDeletion(): Promise<Json>;
  accountDeletionStatus(): Promise<Json>;
  adminDeleteUser(userId: string): Promise<Json>;

  legacyGet(): Promise<Json>;
  legacySet(settings?: Json): Promise<Json>;
  legacyOff(): Promise<Json>;
  legacyAway(until?: number): Promise<Json>;
  legacySeal(heirId: string, letter: string, options?: { includeArchive?: boolean }): Promise<Json>;
  legacyClearSeal(): Promise<Json>;
  legacyDuties(): Promise<unknown[]>;
  legacyRespond(owner: string, action: string, extra?: Json): Promise<Json>;
  legacyOpenSealed(owner: string): Promise<Json>;
  legacyRestoreArchive(owner: string): Promise<unknown>;
  adminLegacyVeto(owner: string): Promise<Json>;

  oauthPending(): Promise<unknown[]>;
  oauthAnswer(
    provider: string,
    reqId: string,
    answer?: { allow?: boolean; choice?: number; profile?: boolean; remember?: boolean },
  ): Promise<Json>;
  oauthQr(provider: string, reqId: string, nonce: string): Promise<Json>;
  oauthSites(op?: string, args?: Json): Promise<Json>;
  oauthGrants(op?: string, args?: Json): Promise<Json>;
  adminOauthSites(): Promise<unknown[]>;
  adminOauthBlock(clientId: string, blocked: boolean): Promise<Json>;
}
