/**
 * What the client calls of areas that are still to come. This package does not provide these members yet: call them as
 * `c.member?.(...)` and go on without them.
 */
import type { Fields } from '@tarvesk/wire';
import type { RoomView } from '../rooms/room-view.ts';
import type { ClientEvent } from './events.ts';
import type { Inner } from './inner.ts';

/** Groups with one key for everybody, and sends to rooms. */
interface SharedKeyMembers {
  _isGk(room: RoomView): boolean;
  isGkRoom(roomId: string): boolean;
  /** The epoch key to send with; the error says what the user can do when there is none. */
  _gkKeyFor(room: RoomView): Promise<{ epoch: number; hex: string }>;
  /** False: `_gkVerifyWhy` tells why. */
  _gkVerify(roomId: string, epoch: number, obj: unknown, sender: string): Promise<boolean>;
  _gkVerifyWhy: string;
  _askOwnDevicesForKey(keyRoom: string): void;
  _onOwnKey(obj: Fields): boolean;
  _onOwnKeyReq(obj: Fields): Promise<void>;
  gkHeal(roomId: string): Promise<unknown>;
  gkHealAll(): Promise<void>;
  grantKeysTo(roomId: string, userId: string, room?: RoomView): Promise<number>;
  rotateGk(roomId: string, expect?: number): Promise<unknown>;
  /** The common end of every send to a group; `extra` goes into the result. */
  _sendRoomInner(room: RoomView, inner: Inner, extra?: object): Promise<Fields>;
}

interface JournalMembers {
  _secRooms: Set<string>;
  _handleChannelPost(roomId: string, post: unknown, onEvent: (event: ClientEvent) => unknown): Promise<void>;
  _noteSecRoom(room: RoomView): void;
  _secHealSoon(roomId: string): void;
  /** The section that a send goes to. */
  _secFor(roomId: string, options: object | null): string | null;
  _openComment(roomId: string, thread: unknown, row: unknown): Promise<ClientEvent | null>;
  ensureSecKeys(roomId: string, secId: string, force?: boolean): Promise<unknown>;
}

interface AccountMembers {
  getPrivacy(): Promise<Fields>;
}

interface ChatMembers {
  isPurgedEvent(event: ClientEvent): boolean;
  loadPurges(): Promise<boolean>;
}

interface DriveMembers {
  /** Opens the account's drive backups. */
  _driveKey(): Uint8Array;
  driveForget(chunkIds: readonly string[]): Promise<unknown>;
}

interface WalletMembers {
  tovelPubHex(): string;
}

export type NeighbourApi = Partial<
  SharedKeyMembers & JournalMembers & AccountMembers & ChatMembers & DriveMembers & WalletMembers
>;
