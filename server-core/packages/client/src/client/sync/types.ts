/** The members by which the user's devices tell each other what has changed. */
import type { Fields } from '@tarvesk/wire';
import type { Envelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Inner } from '../types/inner.ts';
import type { SelfObject } from '../types/self-object.ts';
import type { SharedChanges } from './changes.ts';

export interface SelfEnvelopeExtra {
  msgId?: string | null;
  /** The chat that the object belongs to: `roomId` for a room, `sp` with the other user for a direct chat. */
  roomId?: string | null;
  sp?: string | null;
}

/** The members that host apps call. */
export interface SyncMembers {
  /** Tells the user's other devices that the chat was read. They get a `sync-read` event. */
  markReadSync(convId: string): Promise<void>;
  syncCmSeen(seen: object): Promise<void>;
  /** Tells the user's other devices of a draft. This and the next members each cause an event there. */
  syncDraft(peer: string, text: string, roomId?: string | null): Promise<void>;
  setContactAlias(peer: string, name: string): Promise<void>;
  setContactAvatar(peer: string, uri: unknown): Promise<void>;
  setContactRetention(peer: string, ttl: string): Promise<void>;
  setFavFolders(folders: unknown[]): Promise<void>;
  moveFav(msgId: string, folderId: string | null): Promise<void>;
  syncArchive(map: unknown, at?: number): Promise<void>;
  requestArchive(): Promise<void>;
  selfSignal(obj: Fields): Promise<boolean>;
  chatFocus(peer: string | null, ttlMs?: number): Promise<boolean>;
  chatOpenElsewhere(peer: string): boolean;
  resyncSentCopy(threadId: string, msg: Fields | null | undefined, isRoom?: boolean): Promise<boolean>;
  /** The account's settings; null after a failure, too. To write without losing fields, use `readSettings`. */
  getSelfSettings(): Promise<Fields | null>;
  /** Stores the account's settings. What others have changed since the caller read them stays. */
  putSelfSettings(settings: Fields | null): Promise<boolean>;
  /** Shows the host once more all changes that the user's devices have ever shared. Works once for each client object. */
  resyncSelfSettings(): Promise<void>;
  /** The older name of `resyncSelfSettings`. */
  _resyncSelfSettings(): Promise<void>;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface OwnDeviceSync {
  readonly changes: SharedChanges;

  key(): Uint8Array | null;
  /** Opens an object that one of the user's devices has sealed. Null when it doesn't open. */
  open(sealed: unknown): Fields | null;
  spOf(peer: string | null | undefined): { sp: string } | null;
  /** Seals an object for the user's other devices. Null when this device has no id, or lacks the account's keys. */
  envelope(obj: SelfObject, extra?: SelfEnvelopeExtra | null): Envelope | null;
  /** Sends an object to the user's other devices. Never throws: what is important is sent again after a failure. */
  broadcast(obj: SelfObject, extra?: SelfEnvelopeExtra | null): Promise<void>;
  /**
   * Like `broadcast`, for notes about what other people have done. Few are sent at a time, since a phone that was off
   * for weeks writes hundreds.
   */
  note(obj: SelfObject, extra: SelfEnvelopeExtra): Promise<void>;
  copySent(peerId: string, inner: Inner, noted?: { newRoots?: Record<string, string> }): Promise<void>;
  takeSignal(frame: Fields): void;
  copyReceipt(
    peer: string | null | undefined,
    msgIds: unknown,
    status: unknown,
    at?: number | null,
  ): Promise<void>;
  /**
   * Reads the account's settings, or null when none are stored. Throws when the reading fails. If the stored key backup
   * begins with `knownBackup`, the homeserver sends only this beginning: the backup is most of the settings.
   */
  readSettings(knownBackup?: string): Promise<Fields | null>;
  /** Stores what `change` makes of the settings, with the backup of the epoch keys. Null changes nothing. */
  writeSettings(change: (stored: Fields | null) => Fields | null): Promise<void>;
  /** Turns an object from another device of the user into an event, and stores the keys that it brings. */
  decode(obj: Fields, env: { from: string; fromDevice?: string; msgId?: string | null }): ClientEvent;
}
