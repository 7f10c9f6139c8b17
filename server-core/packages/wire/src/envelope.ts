/** The routing fields of an envelope: all that a homeserver reads of a message. */
export interface RoutingFields {
  /** A user id; the homeserver of its domain stores the envelope. */
  to: string;
  /** The homeserver always writes the signed-in sender here. */
  from?: string;
  /** The message's id. Only rekey signals have none. */
  msgId?: string;
  /** The only device that gets the envelope. Without it, every device of `to` does. */
  toDevice?: string;
  roomId?: string;
  type?: string;
  kind?: string;
  rekey?: unknown;
  selfsync?: unknown;
  sp?: string;
  redeliver?: boolean;
}

/**
 * What a client posts for one recipient device. The routing fields are in clear, and the rest is stored as it comes.
 * Only sealed texts, as in `payload`, may be longer than an id.
 */
export interface Envelope extends RoutingFields {
  from: string;
  [field: string]: unknown;
}

/**
 * The id under which an author's own devices get their copy of a room's post. If it were the post's id, some
 * homeservers would delete only this copy when the post is to be deleted.
 */
export const ownCopyOfPost = (msgId: string): string => `own-${msgId}`;
/**
 * The id under which an author's own devices get their copy of an edit. It names the message, so that the copy is
 * deleted with the message.
 */
export const ownCopyOfEdit = (msgId: string, editedAt: number | ''): string => `edit-${msgId}:${editedAt}`;
