/** Pages of stored history. */
import type { ClientEvent } from '../types/events.ts';

export type HistoryRow = ClientEvent & { seq: number };

export interface HistoryPage {
  rows: HistoryRow[];
  oldest?: boolean;
  newest?: boolean;
  found: boolean;
  seq: number;
  head: number;
  /** Whether the page comes from an older homeserver, with the newest row first. */
  legacy: boolean;
}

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

export interface ChatsMembers {
  /** Gives rows as events. Unreadable ones have `error`, and hosts skip those with `_ignore`. */
  getHistory(roomId?: string | null, since?: number): Promise<HistoryRow[]>;
  getHistoryBefore(
    beforeSeq: number,
    limit?: number,
    options?: { quiet?: boolean; roomId?: string | null } | null,
  ): Promise<HistoryRow[]>;
  /**
   * Gives a page of a chat's stored messages, oldest first. Without `before` it is the newest page; with the first
   * `seq` of that page it is the one before. `oldest` says that no older message exists.
   */
  getHistoryPage(query: HistoryPageQuery): Promise<HistoryPage>;
}
