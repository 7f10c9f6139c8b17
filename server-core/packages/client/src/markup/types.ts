/** The tree of a message's markup, and the characters that make it. */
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

/** What a backslash makes ordinary, as a character class. */
export const ESCAPABLE = '[\\\\*_+~|`[\\]>]';

/** A text whose marks would otherwise break: a link typed or pasted as it is. */
export const BARE_LINK = '(?:https?:\\/\\/|www\\.)[^\\s<]+';
/** Only here does a bare link start: at the start of the text, after white space or an opening sign. */
export const LINK_START = '(?<![^\\s([<"\'«„])';
