/** Settings and pages of chats: auto-delete, backgrounds, archive, history. */
import type { Json } from '../../util/read.ts';
import type { ClientEvent } from './events.ts';
import type { DmRetention } from './state.ts';

/**
 * The intersection makes `seq` required, which `EventCommon` leaves optional, so a row can serve
 * as a position for the next read without a check.
 */
export type HistoryRow = ClientEvent & { seq: number };

export interface HistoryPage {
  rows: HistoryRow[];
  oldest?: boolean;
  newest?: boolean;
  found: boolean;
  seq: number;
  head: number;
  legacy: boolean;
}

/**
 * Each member is optional, so the compiler accepts `before`, `after` and `around` together, or
 * none of them. The caller has to see to it that they fit together.
 */
export interface HistoryPageQuery {
  peer?: string | null;
  roomId?: string | null;
  before?: number;
  after?: number;
  around?: string | number | null;
  limit?: number;
  lb?: number;
  la?: number;
  quiet?: boolean;
}

/**
 * Check `type` before reading anything else: only "img" has `media`, and "preset" has just an
 * `id`. "none" is a value of its own, while `setChatBg` may also resolve with a null `bg`, so
 * handle both.
 */
export type ChatBackground =
  | { type: 'none' }
  | { type: 'preset'; id: string }
  | { type: 'img'; ref: string; dim: number; media: BackgroundMedia };

export interface BackgroundMedia {
  mediaId: string;
  key: string;
  nonce: string;
  mime: string;
  size: number;
  enc?: number;
  origin?: string;
}

export interface ArchiveEntry {
  chat: string;
  rec: unknown;
  msgId: string;
  at: number;
  ver: number;
  useq: number;
}

/**
 * An `ArchiveEntry` has no `del` at all, so reading `item.del` on the union of both doesn't
 * compile. Narrow with `'del' in item` first. What remains here names no `chat` and has no `rec`.
 */
export interface ArchiveTombstone {
  del: true;
  msgId: string;
  useq: number;
  at: number;
  tag: string | null;
}

export interface ChatsApi {
  setDmRetention(peer: string, ttl: string): Promise<Json>;
  getDmRetention(peer: string): DmRetention | null;
  canSetDmRetention(peer: string): boolean;
  /** This and the next may be absent, like the members of rooms and media: call them as `c.member?.(...)`. */
  _noteDmRetention?(
    peer: string | null,
    notice: { ttl?: unknown; by?: string | null; at?: number | null },
  ): void;
  loadDmRetention?(): Promise<boolean>;
  expireMessages(
    peer: string,
    expired: { msgIds?: unknown[]; mediaIds?: unknown[]; driveChunks?: string[] },
  ): Promise<Json>;

  /**
   * `bg` goes in unchecked, as unknown, and comes back typed. Go on with the returned one, not
   * with the argument.
   */
  setChatBg(
    scope: string,
    bg: unknown,
    imgBytes?: Uint8Array | null,
  ): Promise<{ bg: ChatBackground | null; at: number }>;
  fetchChatBgImage(bg: ChatBackground | null): Promise<Uint8Array | null>;
  setRoomBg(roomId: string, bg: unknown, imgBytes?: Uint8Array | null): Promise<Json>;
  roomBgKey(room: Json, bg?: unknown): Promise<string | null>;
  fetchRoomBgImage(room: Json, bg?: unknown): Promise<Uint8Array | null>;

  archiveTag(chatId: string): string | null;
  /**
   * Callers may leave out `ver`, and cannot pass a `useq`; entries that are read back have both.
   */
  archivePut(
    items: readonly { chat: string; msgId: string; at: number; ver?: number; rec: unknown }[],
  ): Promise<number>;
  archiveForget(chatId: string, msgIds?: readonly string[] | null): Promise<number>;
  archiveChanges(
    after?: number,
    limit?: number,
  ): Promise<{ items: (ArchiveEntry | ArchiveTombstone)[]; head: number; more: boolean; next: number }>;
  /**
   * Unlike `archiveChanges`, the reply holds no `next`: the following `before` has to come from
   * the items themselves.
   */
  archivePage(
    chatId: string,
    before?: number,
    limit?: number,
  ): Promise<{ items: ArchiveEntry[]; more: boolean }>;
  archiveStats(): Promise<Json | null>;
  _archOpen(row: unknown): ArchiveEntry | ArchiveTombstone | null;
  listChats(): Promise<unknown[]>;

  /** Rows are decoded; unreadable ones carry `error`, ones to skip `_ignore`. */
  getHistory(roomId?: string | null, since?: number): Promise<HistoryRow[]>;
  getHistoryBefore(
    beforeSeq: number,
    limit?: number,
    options?: { quiet?: boolean; roomId?: string | null } | null,
  ): Promise<HistoryRow[]>;
  getHistoryPage(query: HistoryPageQuery): Promise<HistoryPage>;
}
