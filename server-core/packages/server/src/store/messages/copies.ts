/** The rows of `history`: one stored copy of an envelope for one user. */
import type { Row } from '@tarvesk/platform';
import type { Envelope } from '@tarvesk/wire';
import { num, readJson, textOrNull } from '../database/core.ts';
import { CHAT_PEER, member, SENDER } from './envelope-fields.ts';

export interface HistoryEntry {
  /** Position in the order that the whole server shares. */
  readonly seq: number;
  readonly at: number;
  readonly roomId: string | null;
  readonly msgId: string | null;
  /** The one device this copy is for; null for a copy that every device of the account receives. */
  readonly toDevice: string | null;
  /** Null when the stored text cannot be read back. */
  readonly envelope: Envelope | null;
}

export const COPY = 'seq, at, roomId, msgId, toDevice, envelope';

/** A device's own copies and those for every device. */
export const FOR_DEVICE = ' AND (toDevice IS NULL OR toDevice = ?)';

export const IS_OWN_COPY = `(${member('envelope', 'kind')}) IS 'selfsync'`;
export const IS_KEY_SHARE = `(${member('envelope', 'kind')}) IS 'ek-share'`;

/**
 * Copies of one message: whoever sends picks the message id, so an equal id alone proves nothing. Copies for the
 * sender's own devices carry no room. Takes the sender and the room.
 */
export const SAME_MESSAGE = `(${SENDER}) IS ? AND (roomId IS ? OR ${IS_OWN_COPY})`;

/**
 * The user's direct-chat copies that belong to the chat with a peer for certain. Takes the user and the peer twice. Keys that
 * the peer has handed out are no part of it: they open what comes later, and in groups.
 */
export const OF_PEER = `userId = ? AND roomId IS NULL AND ((${SENDER}) = ? OR (${CHAT_PEER}) = ?) AND NOT ${IS_KEY_SHARE}`;

/** The same with the user's own copies that name no chat: they may belong to any. Takes the user once more. */
export const MAYBE_OF_PEER = `userId = ? AND roomId IS NULL
  AND ((${SENDER}) = ? OR (${CHAT_PEER}) = ? OR ((${SENDER}) = ? AND (${CHAT_PEER}) IS NULL))`;

export const toEntry = (row: Row): HistoryEntry => ({
  seq: num(row.seq),
  at: num(row.at),
  roomId: textOrNull(row.roomId),
  msgId: textOrNull(row.msgId),
  toDevice: textOrNull(row.toDevice),
  envelope: readJson<Envelope | null>(row.envelope, null),
});
