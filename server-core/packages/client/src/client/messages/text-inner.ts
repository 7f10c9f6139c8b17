/** The object of a text message, for whatever sort of chat. */
import { mentionsRef } from '../../mentions.ts';
import type { LinkPreviewCard, TextInner } from '../types/inner.ts';
import { fwdRef, replyRef } from './references.ts';

export interface TextParts {
  readonly preview?: unknown;
  readonly silent?: boolean;
  /** The quoted message: `{ id, from, text }`. */
  readonly reply?: unknown;
  /** Where the text was forwarded from: `{ from, chat }`, the author and the name of the chat. */
  readonly fwd?: unknown;
  readonly mentions?: readonly string[];
}

export function textInner(body: string, parts: TextParts): TextInner {
  const rt = replyRef(parts.reply);
  const fw = fwdRef(parts.fwd);
  const mn = mentionsRef(parts.mentions);
  return {
    t: 'text',
    body,
    ...(parts.preview ? { preview: parts.preview as LinkPreviewCard } : {}),
    ...(parts.silent && { silent: true }),
    ...(rt && { rt }),
    ...(fw && { fw }),
    ...(mn && { mn }),
  };
}
