/** The short labels that stand beside participants' names. */
import { entryOf } from './listed.ts';
import type { MaybeRoom, MaybeUser } from './types.ts';

export const TAG_MAX = 24;

const CONTROLS = /\p{Cc}/gu;
const INVISIBLE = /[\u200b-\u200f\u202a-\u202e\u2066-\u2069]/g;

/**
 * Control characters up to U+007F become spaces, so a line break still separates words, while
 * invisible ones vanish. Cutting comes last, so characters removed before don't count towards
 * `TAG_MAX`.
 */
export const cleanTag = (value: unknown): string =>
  String(value ?? '')
    .replace(CONTROLS, (char) => (char <= '\u007f' ? ' ' : char))
    .replace(INVISIBLE, '')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, TAG_MAX);

export function tagOf(room: MaybeRoom, user: MaybeUser): string {
  const tag = user ? entryOf(room?.tags, user) : '';
  return typeof tag === 'string' ? tag : '';
}
