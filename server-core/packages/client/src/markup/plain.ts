/** Turns markup into plain text, and plain text into markup that shows it as it is. */
import { hasMarkup, parseMarkup } from './blocks.ts';
import { BARE_LINK, ESCAPABLE, LINK_START, type MarkupNode } from './types.ts';

const BARE_LINKS = new RegExp(`(${LINK_START}${BARE_LINK})`, 'gi');
const BEFORE_ESCAPABLE = new RegExp(`\\\\(?=${ESCAPABLE})`, 'g');

const plainOf = (nodes: readonly MarkupNode[]): string =>
  nodes.map((node) => ('s' in node ? node.s : plainOf(node.c))).join('');

export function stripMarkup(text?: string | null): string {
  if (!hasMarkup(text)) return text ?? '';
  return parseMarkup(text)
    .map((block) => (block.t === 'pre' ? block.s : plainOf(block.c)))
    .join('\n');
}

/** A "[" gets a backslash only if the next "]" of its line is followed by "(". Nothing else would make a link. */
const escapeLabels = (text: string): string =>
  text.replace(/[^\]\n]*(?:\]\(|[\]\n]|$)/g, (stretch) =>
    stretch.endsWith('](') ? stretch.replaceAll('[', '\\[') : stretch,
  );

const escapeStretch = (text: string): string =>
  escapeLabels(
    text
      .replace(BEFORE_ESCAPABLE, '\\\\')
      .replace(/([*_+~|])(?=\1)/g, '\\$1')
      .replaceAll('`', '\\`'),
  ).replace(/(^|\n)>/g, '$1\\>');

/** Puts a backslash wherever a character would act as markup. Bare links stay whole, so that they can be opened. */
export const escapeMarkup = (text?: string | null): string =>
  (text ?? '')
    .split(BARE_LINKS)
    .map((piece, i) => (i % 2 === 1 ? piece : escapeStretch(piece)))
    .join('');

/** Removes the formatting of a text. The result is markup that shows the same words. */
export const plainMarkup = (text?: string | null): string =>
  hasMarkup(text) ? escapeMarkup(stripMarkup(text)) : (text ?? '');
