/** The routing fields of an envelope: all that a homeserver reads of a message. */
export interface RoutingFields {
  /** A user id; the homeserver of its domain stores the envelope. */
  to: string;
  /** The homeserver always writes the signed-in sender here. */
  from?: string;
  /** Missing in rekey signals only. */
  msgId?: string;
  /** Absent: the envelope is for every device of `to`. */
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
 * What a client posts for one recipient device: routing fields in clear, the rest stored verbatim. Only sealed texts, as in
 * `payload`, may be longer than an id.
 */
export interface Envelope extends RoutingFields {
  from: string;
  [field: string]: unknown;
}

/**
 * The id under which an author's devices get their copy of a journal post. With the post's own id the copy alone would be
 * deleted by homeservers that look for stored copies first.
 */
export const ownCopyOfPost = (msgId: string): string => `own-${msgId}`;
/**
 * The id under which an author's devices get their copy of an edit. It names the message, so that the copy is found when the
 * message is deleted.
 */
export const ownCopyOfEdit = (msgId: string, editedAt: number | ''): string => `edit-${msgId}:${editedAt}`;
