/** A post of a room's journal as it is stored, which the journal's writing and its pages both read. */
import type { Row } from '@tarvesk/platform';
import { num, readJson } from '../database/core.ts';

export interface PostFields {
  msgId?: string | undefined;
  /** Who signed the text. */
  from?: string | undefined;
  /** Who wrote it first, where somebody else has edited it since. */
  author?: string | undefined;
  epoch?: number | undefined;
  ct?: string | undefined;
  nonce?: string | undefined;
  sec?: string | undefined;
  /** The ciphertext uses the closed section's own key. */
  sk?: 1 | undefined;
  editedAt?: number | undefined;
  /** The key epoch of the author's signature, on a post that was moved to another section. */
  sigEp?: number | undefined;
}

export interface ChannelPost extends PostFields {
  seq: number;
  at: number;
  /** The post's number in its room; a client takes a missing number for a lost post. */
  rseq?: number;
  /** Deleted: what is left of the post only holds its number. */
  del?: 1;
  delAt?: number;
}

/** Of a post or comment that went: files go with its id, and its author's homeserver has them. */
export interface RemovedPost {
  readonly msgId: string;
  readonly author: string;
}

export const toRemoved = ({ msgId, author }: Row): RemovedPost => ({
  msgId: String(msgId ?? ''),
  author: String(author ?? ''),
});

export const authorOf = ({ author, from }: PostFields): string | undefined => author ?? from;

/** An unreadable post still shows its number, so that it is no gap. */
export function readPost(row: Row): ChannelPost {
  const post = { ...readJson<Partial<ChannelPost>>(row.data, {}), seq: num(row.seq), at: num(row.at) };
  return row.rseq == null ? post : { ...post, rseq: num(row.rseq) };
}
