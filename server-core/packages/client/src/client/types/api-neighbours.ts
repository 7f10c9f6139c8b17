/**
 * Members of rooms, media and wallet that messages and accounts call. Those features may be absent from a build,
 * so call them as `c.member?.(...)` and go on without them.
 */
import type { Json } from '../../util/read.ts';
import type { Envelope } from './envelope.ts';
import type { ClientEvent } from './events.ts';
import type { AttachmentRecord, Inner } from './inner.ts';
import type { AuthorKey } from './state.ts';

export interface RoomKey {
  epoch: number;
  hex: string;
}

interface RoomMembers {
  _secRooms: Set<string>;
  _authorKey(): Promise<Required<AuthorKey>>;
  _commentKey(room: Json): Promise<RoomKey>;
  _gkKeyFor(room: Json): Promise<RoomKey>;
  _secKeyFor(room: Json, secId: string): Promise<RoomKey>;
  _gkSigMsg(roomId: string, epoch: number, obj: object): Uint8Array;
  _handleChannelPost(roomId: string, post: unknown, onEvent: (event: ClientEvent) => unknown): Promise<void>;
  _isGk(room: Json): boolean;
  _noteSecRoom(room: unknown): void;
  _secHealSoon(roomId: string): void;
  _onOwnKey(obj: Json): boolean;
  _onOwnKeyReq(obj: Json): Promise<void>;
  _openComment(roomId: string, thread: unknown, row: unknown): Promise<ClientEvent | null>;
  _roomEnvelopes(roomId: string, recipients: readonly string[], inner: Inner): Promise<Envelope[]>;
  ensureChannelKeys(roomId: string): Promise<Record<string, string>>;
  ensureSecKeys(roomId: string, secId: string, force?: boolean): Promise<unknown>;
  getPrivacy(): Promise<Json>;
  getRoom(roomId: string): Promise<Json>;
  gkHeal(roomId: string): Promise<unknown>;
  gkHealAll(): Promise<void>;
  grantKeysTo(roomId: string, userId: string): Promise<number>;
  isGkRoom(roomId: string): boolean;
  markVerified(userId: string): Promise<string>;
  unverify(userId: string): void;
  resyncChannelKeys(roomId: string): Promise<Json>;
  setRoomProfile(roomId: string, fields: Json): Promise<Json>;
}

interface MediaMembers {
  _driveKey(): Uint8Array;
  _mediaOriginQ(att: AttachmentRecord): string;
  _purgeLocalState(peer: string): void;
  deliveryGaps(peer: string, msgIds: readonly string[]): Promise<Json>;
  driveForget(chunkIds: readonly string[]): Promise<Json>;
  driveNodes(): Promise<string[]>;
  fetchAttachment(att: AttachmentRecord): Promise<Uint8Array>;
  isPurgedEvent(event: ClientEvent): boolean;
  loadPurges(): Promise<boolean>;
  mediaRefused(from: string, att: Json): boolean;
  uploadBlob(bytes: Uint8Array, mime: string): Promise<{ mediaId: string; key: string; nonce: string }>;
}

interface WalletMembers {
  tovelPubHex(): string;
  sendTovels(to: string, amount: number, note?: string): Promise<Json>;
}

export type NeighbourApi = Partial<RoomMembers & MediaMembers & WalletMembers>;
