/**
 * What the client calls of areas that are still to come. This package does not provide these members yet: call them as
 * `c.member?.(...)` and go on without them.
 */
import type { RoomView } from '../rooms/room-view.ts';
import type { RoomSendResult } from '../rooms/send.ts';
import type { RoomKey } from '../rooms/shared-key/sending.ts';
import type { ClientEvent } from './events.ts';

interface JournalMembers {
  postChannel(
    roomId: string,
    text: string,
    preview?: unknown,
    options?: { sec?: string; msgId?: string; reply?: unknown; fwd?: unknown } | null,
  ): Promise<RoomSendResult>;
  _secRooms: Set<string>;
  /** Raises when the user may not write into the section. */
  _secAssertPost(room: RoomView, sec: string): void;
  /** The key of a closed section. */
  _secKeyFor(room: RoomView, sec: string): Promise<RoomKey>;
  secHeal(roomId: string, room?: RoomView): Promise<unknown>;
  _handleChannelPost(roomId: string, post: unknown, onEvent: (event: ClientEvent) => unknown): Promise<void>;
  _noteSecRoom(room: RoomView): void;
  _secHealSoon(roomId: string): void;
  /** The section that a send goes to. */
  _secFor(roomId: string, options: object | null): string | null;
  _openComment(roomId: string, thread: unknown, row: unknown): Promise<ClientEvent | null>;
  ensureSecKeys(roomId: string, secId: string, force?: boolean): Promise<unknown>;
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

export type NeighbourApi = Partial<JournalMembers & ChatMembers & DriveMembers & WalletMembers>;
