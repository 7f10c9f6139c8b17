/** What own devices share under the account's self key. */
import type { Fields } from '@tarvesk/wire';
import type { Envelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Inner } from '../types/inner.ts';
import type { SelfObject } from '../types/self-object.ts';
import type { SharedChanges } from './changes.ts';

export interface SelfEnvelopeExtra {
  msgId?: string | null;
  /** The chat that it belongs to: a room, or the other side of a direct one. */
  roomId?: string | null;
  sp?: string | null;
}

/** The members that host apps call. */
export interface SyncMembers {
  /** The user's other devices get a `sync-read` event for this chat. */
  markReadSync(convId: string): Promise<void>;
  syncCmSeen(seen: object): Promise<void>;
  /** The rest of these tell the user's other devices, which get an event for each. */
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
  /** Null: none stored, or any failure. Writers that must not lose fields use `readSettings`. */
  getSelfSettings(): Promise<Fields | null>;
  /** Stores what differs from the settings that the caller had got, and keeps what others have changed since. */
  putSelfSettings(settings: Fields | null): Promise<boolean>;
  /** Gives the host once more all that the own devices have ever shared. Once in the life of this object. */
  resyncSelfSettings(): Promise<void>;
  /** Its older name. */
  _resyncSelfSettings(): Promise<void>;
}

/** The members that areas of the client have for each other. Host apps do not see them. */
export interface OwnDeviceSync {
  readonly changes: SharedChanges;

  key(): Uint8Array | null;
  /** What an own device has sealed; null when it does not open. */
  open(sealed: unknown): Fields | null;
  spOf(peer: string | null | undefined): { sp: string } | null;
  /** Null when there are no other own devices to read it. */
  envelope(obj: SelfObject, extra?: SelfEnvelopeExtra | null): Envelope | null;
  /** Never fails: what may pass later is repeated. */
  broadcast(obj: SelfObject, extra?: SelfEnvelopeExtra | null): Promise<void>;
  /** The same for what others have said: a phone that was off for weeks hears hundreds of such things at once. */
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
   * Like `getSelfSettings`, but a failed read raises; null means that none are stored. Of a backup that begins with `knownBackup`
   * only that comes, since it is most of them.
   */
  readSettings(knownBackup?: string): Promise<Fields | null>;
  /** Stores what `change` makes of the present settings, with the backup of the epoch keys; null leaves them as they are. */
  writeSettings(change: (stored: Fields | null) => Fields | null): Promise<void>;
  /** Turns an opened own-device object into an event and applies its key material. */
  decode(obj: Fields, env: { from: string; fromDevice?: string; msgId?: string | null }): ClientEvent;
}
