/** A post or comment as the room's home server keeps it, read from its replies and frames. */
import { type Fields, fieldsOf, idIn, nonEmpty, numberOr, textOr } from '@tarvesk/wire';
import { timeOf } from '../../messages/references.ts';
import { secKeyRoom } from '../keys/circle.ts';
import type { SealedObject } from '../keys/sealed-object.ts';

export interface JournalPost extends SealedObject {
  readonly from: string;
  /** The user who wrote the post, if somebody else has edited it. */
  readonly author: string | null;
  readonly msgId: string | null;
  readonly seq: number;
  readonly at: number | null;
  /** The section by the homeserver's word. One that the text names doesn't count, as the post may have been moved since. */
  readonly sec: string | null;
  /** The name of the key that seals the post: the room's id, or that with a closed section behind it. */
  readonly keyRoom: string;
  /** The epoch that the author has signed, if the post got another one when it was moved. */
  readonly sigEp: number | null;
  /** When the post's text was last changed. */
  readonly editedAt: number;
}

/** The closed section whose key seals a post; null for the room's key. */
export const closedSection = ({ sec, sk }: Fields): string | null => (sk ? idIn(sec) : null);

export function readPost(roomId: string, value: unknown): JournalPost {
  const post = fieldsOf(value);
  const closed = closedSection(post);
  return {
    from: textOr(post.from, ''),
    author: nonEmpty(post.author),
    msgId: idIn(post.msgId),
    seq: numberOr(post.seq, 0),
    at: timeOf(post.at),
    epoch: numberOr(post.epoch, 0),
    ct: textOr(post.ct, ''),
    nonce: textOr(post.nonce, ''),
    sec: idIn(post.sec),
    keyRoom: closed ? secKeyRoom(roomId, closed) : roomId,
    sigEp: numberOr(post.sigEp, null),
    editedAt: numberOr(post.editedAt, 0),
  };
}
