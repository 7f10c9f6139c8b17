/** The form in which posts of a room's journal are stored. */
import type { Row } from '@tarvesk/platform';
import { num, readJson } from '../database/core.ts';

export interface PostFields {
  msgId?: string | undefined;
  /** The user who signed the text: its author, or the last editor. */
  from?: string | undefined;
  /** The first author, when somebody else has edited the post. */
  author?: string | undefined;
  epoch?: number | undefined;
  ct?: string | undefined;
  nonce?: string | undefined;
  sec?: string | undefined;
  /** Set when the text is encrypted with the closed section's own key. */
  sk?: 1 | undefined;
  editedAt?: number | undefined;
  /** Set when the post was moved to another section: the key's epoch under which the author signed. */
  sigEp?: number | undefined;
}

export interface ChannelPost extends PostFields {
  seq: number;
  at: number;
  /** The number of the post in its room. Devices take a missing number for a lost post. */
  rseq?: number;
  /** The post was deleted. This stub keeps its number. */
  del?: 1;
  delAt?: number;
}

/** A deleted post or comment. Its files are found by its id, here and on its author's homeserver. */
export interface RemovedPost {
  readonly msgId: string;
  readonly author: string;
}

export const toRemoved = ({ msgId, author }: Row): RemovedPost => ({
  msgId: String(msgId ?? ''),
  author: String(author ?? ''),
});

export const authorOf = ({ author, from }: PostFields): string | undefined => author ?? from;

/** Reads a stored post. A damaged one still gives its number: devices would take a missing number for a lost post. */
export function readPost(row: Row): ChannelPost {
  const post = { ...readJson<Partial<ChannelPost>>(row.data, {}), seq: num(row.seq), at: num(row.at) };
  return row.rseq == null ? post : { ...post, rseq: num(row.rseq) };
}
