/** Rows of the table `history`. Each holds one copy of a message for one user. */
import type { Envelope } from '@tarvesk/wire';
import { reading } from '../database/columns.ts';
import { num, readJson, textOrNull } from '../database/core.ts';
import { raw, type Sql, sql } from '../database/sql.ts';
import { CHAT_PEER, KNOWN_SENDER, member, SENDER } from './envelope-fields.ts';

export const toEntry = reading({
  /** The copy's position in the numbering that the whole server shares. */
  seq: num,
  at: num,
  roomId: textOrNull,
  msgId: textOrNull,
  /** The only device that gets this copy. Null means all devices of the account. */
  toDevice: textOrNull,
  /** The message itself. Null when its stored text is unreadable. */
  envelope: (text): Envelope | null => readJson(text, null),
});
export type HistoryEntry = ReturnType<typeof toEntry>;

/** Selects the copies for one device and those for every device. */
export const forDevice = (deviceId?: string | null): Sql =>
  deviceId ? sql`AND (toDevice IS NULL OR toDevice = ${deviceId})` : raw('');

export const IS_OWN_COPY = `(${member('envelope', 'kind')}) IS 'selfsync'`;
export const IS_KEY_REQUEST = `(${member('envelope', 'kind')}) IS 'ek-request'`;
export const IS_KEY_SHARE = `(${member('envelope', 'kind')}) IS 'ek-share'`;

/**
 * The chat of a copy, as the user sees it who holds it: the room, or the other person. A copy for own devices that
 * names neither belongs to the user's own chat: Favourites, or what older devices wrote to groups.
 */
export const chatOf = (
  userId: string,
  { from, sp, roomId }: Pick<Envelope, 'from' | 'sp' | 'roomId'>,
): string => roomId || (from && from !== userId ? from : sp) || userId;

/** The same as `chatOf`, in SQL. */
export const CHAT = `coalesce(roomId, nullif(${SENDER}, userId), ${CHAT_PEER}, userId)`;
/** Selects the copies of a chat. `chat` may also be a homeserver, which stands for all of its people. */
export const inChat = (chat: string): Sql =>
  chat.includes(':')
    ? sql`${raw(CHAT)} = ${chat}`
    : sql`substr(${raw(CHAT)}, instr(${raw(CHAT)}, ':') + 1) = ${chat}`;

/**
 * Selects the copies of one message. Senders choose the ids, and another message may have the same, so sender and room
 * are compared as well. Copies for the sender's own devices name no room.
 */
export const sameMessage = (sender: string | null | undefined, roomId: string | null | undefined): Sql =>
  sql`${raw(KNOWN_SENDER)} IS ${sender ?? null} AND (roomId IS ${roomId || null} OR ${raw(IS_OWN_COPY)})`;

/**
 * Selects the user's copies that certainly belong to the chat with a peer. Keys that the peer has sent are left out,
 * since they also open later messages, and texts in groups.
 */
export const ofPeer = (userId: string, peer: string): Sql =>
  sql`userId = ${userId} AND roomId IS NULL AND ((${raw(SENDER)}) = ${peer} OR (${raw(CHAT_PEER)}) = ${peer})
    AND NOT ${raw(IS_KEY_SHARE)}`;

/** Selects all copies of the chat with a peer, and the user's own copies that name no chat: these may belong to any. */
export const maybeOfPeer = (userId: string, peer: string | null): Sql =>
  sql`userId = ${userId} AND roomId IS NULL AND ((${raw(SENDER)}) = ${peer} OR (${raw(CHAT_PEER)}) = ${peer}
    OR ((${raw(SENDER)}) = ${userId} AND (${raw(CHAT_PEER)}) IS NULL))`;
