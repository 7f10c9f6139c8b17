/**
 * What the client calls of rooms, media, auto-delete and the wallet. This package does not provide these members: call
 * them as `c.member?.(...)` and go on without them.
 */
import type { Json } from '../../util/read.ts';
import type { ClientEvent } from './events.ts';

interface RoomMembers {
  _secRooms: Set<string>;
  _handleChannelPost(roomId: string, post: unknown, onEvent: (event: ClientEvent) => unknown): Promise<void>;
  _noteSecRoom(room: unknown): void;
  _secHealSoon(roomId: string): void;
  _onOwnKey(obj: Json): boolean;
  _onOwnKeyReq(obj: Json): Promise<void>;
  _openComment(roomId: string, thread: unknown, row: unknown): Promise<ClientEvent | null>;
  ensureChannelKeys(roomId: string): Promise<Record<string, string>>;
  ensureSecKeys(roomId: string, secId: string, force?: boolean): Promise<unknown>;
  getPrivacy(): Promise<Json>;
  gkHeal(roomId: string): Promise<unknown>;
  gkHealAll(): Promise<void>;
  grantKeysTo(roomId: string, userId: string): Promise<number>;
  isGkRoom(roomId: string): boolean;
  resyncChannelKeys(roomId: string): Promise<Json>;
}

interface ChatMembers {
  _noteDmRetention(
    peer: string | null,
    notice: { ttl?: unknown; by?: string | null; at?: number | null },
  ): void;
  isPurgedEvent(event: ClientEvent): boolean;
  loadDmRetention(): Promise<boolean>;
  loadPurges(): Promise<boolean>;
  mediaRefused(from: string, att: Json): boolean;
}

interface WalletMembers {
  tovelPubHex(): string;
}

export type NeighbourApi = Partial<RoomMembers & ChatMembers & WalletMembers>;
