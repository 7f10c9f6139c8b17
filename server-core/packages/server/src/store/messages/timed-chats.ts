/** Which of a user's direct chats delete their messages after a time. */
import type { SQLOutputValue } from '@tarvesk/platform';
import { reading } from '../database/columns.ts';
import { num, type StoreCore, text } from '../database/core.ts';

const COLUMNS = {
  /** The name of a period; empty while switched off. */
  ttl: text,
  /** Who switched it on: only they may change it. */
  owner: (userId: SQLOutputValue | undefined) => text(userId) || null,
  at: num,
};
export const toRetention = reading(COLUMNS);
export type DmRetention = ReturnType<typeof toRetention>;

const ofPeer = reading({ peer: String, ...COLUMNS });
export type PeerRetention = ReturnType<typeof ofPeer>;

export const allRetentions = (core: StoreCore, userId: string): PeerRetention[] =>
  core._all`SELECT ${ofPeer.names} FROM dm_retention WHERE userId = ${userId}`.map(ofPeer);

export const timedChats = (core: StoreCore, userId: string): Map<string, PeerRetention> =>
  new Map(allRetentions(core, userId).flatMap((row) => (row.ttl ? [[row.peer, row] as const] : [])));
