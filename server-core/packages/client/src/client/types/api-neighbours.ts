/**
 * What the client calls of rooms, auto-delete and the wallet. This package does not provide these members: call
 * them as `c.member?.(...)` and go on without them.
 */
import type { Fields } from '@tarvesk/wire';
import type { ClientEvent } from './events.ts';
import type { Inner } from './inner.ts';

/** A room as its home server shows it to this user. */
export type RoomView = Fields;

interface RoomMembers {
  _secRooms: Set<string>;
  _handleChannelPost(roomId: string, post: unknown, onEvent: (event: ClientEvent) => unknown): Promise<void>;
  _noteSecRoom(room: unknown): void;
  _secHealSoon(roomId: string): void;
  _onOwnKey(obj: Fields): boolean;
  _onOwnKeyReq(obj: Fields): Promise<void>;
  /** The common end of every send to a group; `extra` goes into the result. */
  _sendRoomInner(room: RoomView, inner: Inner, extra?: object): Promise<Fields>;
  /** The section that a send goes to. */
  _secFor(roomId: string, options: object | null): string | null;
  _isGk(room: RoomView): boolean;
  _openComment(roomId: string, thread: unknown, row: unknown): Promise<ClientEvent | null>;
  ensureChannelKeys(roomId: string): Promise<Record<string, string>>;
  ensureSecKeys(roomId: string, secId: string, force?: boolean): Promise<unknown>;
  getPrivacy(): Promise<Fields>;
  getRoom(roomId: string): Promise<RoomView>;
  gkHeal(roomId: string): Promise<unknown>;
  gkHealAll(): Promise<void>;
  grantKeysTo(roomId: string, userId: string): Promise<number>;
  isGkRoom(roomId: string): boolean;
  resyncChannelKeys(roomId: string): Promise<Fields>;
}

interface ChatMembers {
  _noteDmRetention(
    peer: string | null,
    notice: { ttl?: unknown; by?: string | null; at?: number | null },
  ): void;
  isPurgedEvent(event: ClientEvent): boolean;
  loadDmRetention(): Promise<boolean>;
  loadPurges(): Promise<boolean>;
}

interface WalletMembers {
  tovelPubHex(): string;
}

export type NeighbourApi = Partial<RoomMembers & ChatMembers & WalletMembers>;
