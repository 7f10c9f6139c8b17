/** The account on its homeserver: sign-in, password and recovery. */
import type { PasswordKeys } from '@tarvesk/crypto';
import type { Fields } from '@tarvesk/wire';
import type { PgpKeyPair } from '../types/keys.ts';
import type { ClientState, SavedDevice } from '../types/state.ts';

/** The account's identity as backups carry it. Device keys are never part of it. */
export interface AccountSecret extends SavedDevice {
  pgp: PgpKeyPair;
  fingerprint: string;
}

export interface AccountBackupFile {
  v: 1;
  kind: 'tarvesk-account-backup';
  userId: string;
  baseUrl: string;
  fingerprint: string;
  blob: string;
}

/** The homeserver's reply to a login, with what the client has found out. */
export type LoginReply = Fields & {
  /** The account's password scheme. 1 means that the homeserver got the password itself. */
  authV?: 1 | 2;
  upgraded?: true;
  /**
   * Whether the homeserver's key backup has opened. After false, recover the keys before you publish the device, or
   * adopt a state that has them. Absent when the homeserver has no backup: the account then has the keys of this
   * device.
   */
  keysRestored?: boolean;
};

export interface PasswordOptions {
  /**
   * Never sends the password itself to the homeserver. Without this option, a homeserver that claims the older scheme
   * gets the password, and with it every key of the account. With it such a call raises the code
   * "password-would-travel". Leave it out only if accounts of the older scheme have to work.
   */
  neverSendPassword?: boolean;
}

/** What proves a password: the key derived from it, or the password itself. */
export type Proof = { authKey: string; password?: undefined } | { authKey?: undefined; password: string };

/** The members that host apps call. */
export interface AccountMembers {
  /** Makes the account that the client's `userId` names. */
  register(password: string, options?: { inviteCode?: string } & PasswordOptions): Promise<Fields>;
  /** Signs this device in to an account, and brings its keys. */
  login(password: string, options?: PasswordOptions): Promise<LoginReply>;
  /** Whether the account is still on the older scheme, in which each login sends the password itself. */
  needsAuthUpgrade(): Promise<boolean>;
  upgradeAuth(password: string): Promise<Fields>;
  /**
   * Changes the password. The device must have been in the account for a day. The user's other devices are signed out,
   * unless `revokeOthers` is false.
   */
  changePassword(
    oldPassword: string,
    newPassword: string,
    options?: { revokeOthers?: boolean },
  ): Promise<Fields>;
  /**
   * Makes a new recovery phrase, which is shown once. A user who has forgotten the password can make his first phrase
   * without it, on a device that signed in more than a day ago.
   * If the call fails without an answer, make another phrase: the homeserver may have taken this one, and the old one
   * is void then. The `account` event `phrase-refused` says that the newest phrase doesn't work.
   */
  enableSeedRecovery(password?: string | null): Promise<string>;
  /**
   * Signs in with the recovery phrase and sets a new password. `backupStored` is false while the homeserver has not
   * taken the new key backup. It is sent again until it does.
   */
  recoverBySeed(
    phrase: string,
    newPassword: string,
    options?: PasswordOptions,
  ): Promise<Fields & { backupStored: boolean }>;
  /** Gives the account's keys as a file. `TarveskClient.openBackupBlob` opens it, for `loginWithSecret`. */
  exportBackupBlob(filePassword: string): AccountBackupFile;
  /** Signs in with the keys of a backup file, which `TarveskClient.openBackupBlob` has opened. */
  loginWithSecret(
    accountPassword: string,
    secret: AccountSecret,
    options?: PasswordOptions,
  ): Promise<LoginReply>;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface Account {
  /** Whether the homeserver offers the newer password scheme. Unset until it has answered. */
  hasAuthV2?: boolean;

  /**
   * Whether the homeserver gets only keys derived from the password. Always true once the account has left the older
   * scheme, whatever the homeserver answers.
   */
  offersAuthV2(): Promise<boolean>;

  /** Reads the privacy record for the client itself. The host's own copy stays as it is. */
  readPrivacy(): Promise<Fields>;

  exportSecret(): AccountSecret;
  importSecret(secret: AccountSecret): void;
  /** Takes the account's keys from an older state of this device, after it has signed in anew. */
  adoptKeys(state: ClientState): void;
  /** Replaces the homeserver's key backup by the present keys. Unset before a login. */
  renewBackup?(): void;
  /**
   * What the homeserver gets for a password, and a key backup sealed with it. With `keys` the password itself is not
   * sent.
   */
  credentials(password: string, keys?: PasswordKeys | null): Proof & { keyBackup: string };
  openBackup(blob: string, password: string, keys?: PasswordKeys | null): AccountSecret;

  seedAuth(phrase: string): string;
}
