/** Which of a user's direct chats delete their messages after a time. */
import type { Row } from '@tarvesk/platform';
import { num, type StoreCore, textOrNull } from '../database/core.ts';

export interface DmRetention {
  /** The name of a period; empty while switched off. */
  readonly ttl: string;
  /** Who switched it on: only they may change it. */
  readonly owner: string | null;
  readonly at: number;
}

export type PeerRetention = DmRetention & { readonly peer: string };

export const toRetention = (row: Row): DmRetention => ({
  ttl: textOrNull(row.ttl) ?? '',
  owner: textOrNull(row.owner) || null,
  at: num(row.at),
});

export const allRetentions = (core: StoreCore, userId: string): PeerRetention[] =>
  core._all`SELECT peer, ttl, owner, at FROM dm_retention WHERE userId = ${userId}`.map((row) => ({
    peer: String(row.peer),
    ...toRetention(row),
  }));

export const timedChats = (core: StoreCore, userId: string): Map<string, PeerRetention> =>
  new Map(allRetentions(core, userId).flatMap((row) => (row.ttl ? [[row.peer, row] as const] : [])));
