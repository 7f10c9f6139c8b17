/** The parsed form of a message's markup, and the characters that stand for it. */
export const MARKS = { '**': 'b', __: 'i', '++': 'u', '~~': 's', '||': 'sp' } as const;

export type Mark = keyof typeof MARKS;
export type MarkKind = (typeof MARKS)[Mark];

export type MarkupNode =
  | { readonly t: 'text'; readonly s: string }
  | { readonly t: 'code'; readonly s: string }
  | { readonly t: MarkKind; readonly c: readonly MarkupNode[] }
  | { readonly t: 'a'; readonly href: string; readonly c: readonly MarkupNode[] };

export type MarkupBlock =
  | { readonly t: 'p'; readonly c: readonly MarkupNode[] }
  | { readonly t: 'q'; readonly c: readonly MarkupNode[] }
  | { readonly t: 'pre'; readonly s: string; readonly lang?: string };

export const FENCE = '```';

/** The characters that a backslash turns into ordinary text, written for regular expressions. */
export const ESCAPABLE = '[\\\\*_+~|`[\\]>]';

/** A link that stands in the text as it was typed or pasted. Markup inside it would break the link. */
export const BARE_LINK = '(?:https?:\\/\\/|www\\.)[^\\s<]+';
/** A link without markup begins at the start of the text, after white space or after an opening sign. */
export const LINK_START = '(?<![^\\s([<"\'«„])';
