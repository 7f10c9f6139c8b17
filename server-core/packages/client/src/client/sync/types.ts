/** What own devices share under the account's self key. */
import type { Fields } from '@tarvesk/wire';
import type { Envelope, ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import type { Inner } from '../types/inner.ts';
import type { SelfObject } from '../types/self-object.ts';

interface SelfEnvelopeExtra {
  msgId?: string | null;
  sp?: string | null;
}

export interface SyncMembers {
  /** Cached; `_importSecret` clears it together with the identity. */
  _selfKeyCache?: Uint8Array | null;

  _selfKey(): Uint8Array | null;
  _spOf(peer: string | null | undefined): { sp: string } | null;
  /** Null when there are no other own devices to read it. */
  _selfEnvelope(obj: SelfObject, extra?: SelfEnvelopeExtra | null): Envelope | null;
  /** Never fails. Copies of texts are repeated until the homeserver has them, other changes are not. */
  _selfBroadcast(obj: SelfObject, extra?: SelfEnvelopeExtra | null): Promise<void>;
  _selfSync(peerId: string, inner: Inner): Promise<void>;
  markReadSync(convId: string): Promise<void>;
  syncCmSeen(seen: object): Promise<void>;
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
  _onSelfSignal(frame: Fields): void;
  chatOpenElsewhere(peer: string): boolean;
  resyncSentCopy(threadId: string, msg: Fields | null | undefined, isRoom?: boolean): Promise<boolean>;
  _fanoutReceipt(
    peer: string | null | undefined,
    msgIds: unknown,
    status: unknown,
    at?: number | null,
  ): Promise<void>;
  /** Null: none stored, or any failure. Writers that must not lose fields use `_readSelfSettings`. */
  getSelfSettings(): Promise<Fields | null>;
  /** Like `getSelfSettings`, but a failed read raises; null means that none are stored. */
  _readSelfSettings(): Promise<Fields | null>;
  putSelfSettings(settings: Fields | null): Promise<boolean>;
  _resyncSelfSettings(): Promise<void>;
  /** Turns an opened own-device object into an event and applies its key material. */
  _decodeSelfObj(obj: Fields, env: ReceivedEnvelope): ClientEvent;
}
