/** Reads the formatting of an HTML element: from its computed style where there is one, else from its tag. */
import type { RunFlags } from './runs.ts';

export const tags = (names: string): ReadonlySet<string> => new Set(names.split(' '));

const BOLD = tags('B STRONG H1 H2 H3 H4 H5 H6');
const ITALIC = tags('I EM');
const UNDERLINE = tags('U INS');
const STRIKE = tags('S STRIKE DEL');
const CODE = tags('CODE KBD SAMP TT PRE');
const MONOSPACE = /mono|courier|consolas|menlo|monaco|lucida console|source code|fira code|jetbrains/i;

export const tagOf = (element: Element): string => element.tagName.toUpperCase();
export const hasClass = (element: Element, ...names: string[]): boolean =>
  names.some((name) => element.classList.contains(name));

const weightOf = (weight: string): number => (/^bold/.test(weight) ? 700 : Number.parseFloat(weight) || 400);

function styledFlags(style: CSSStyleDeclaration, tag: string, inherited: RunFlags): RunFlags {
  const lines = style.textDecorationLine || style.textDecoration || '';
  return {
    ...inherited,
    b: weightOf(style.fontWeight) >= 600,
    i: /italic|oblique/.test(style.fontStyle),
    u: inherited.u || (tag !== 'A' && lines.includes('underline')),
    s: inherited.s || lines.includes('line-through'),
    code: inherited.code || MONOSPACE.test(style.fontFamily),
  };
}

const taggedFlags = (tag: string, inherited: RunFlags): RunFlags => ({
  ...inherited,
  b: inherited.b || BOLD.has(tag),
  i: inherited.i || ITALIC.has(tag),
  u: inherited.u || UNDERLINE.has(tag),
  s: inherited.s || STRIKE.has(tag),
  code: inherited.code || CODE.has(tag),
});

export function flagsOf(element: Element, style: CSSStyleDeclaration | null, inherited: RunFlags): RunFlags {
  const tag = tagOf(element);
  const shown = style ? styledFlags(style, tag, inherited) : taggedFlags(tag, inherited);
  const href = tag === 'A' ? (element.getAttribute('href') ?? '') : '';
  const pre = tag === 'PRE' || hasClass(element, 'tk-pre', 'mpre');
  return {
    ...shown,
    sp: shown.sp || tag === 'TG-SPOILER' || hasClass(element, 'tk-sp', 'spoiler', 'tg-spoiler'),
    a: /^(https?:\/\/|mailto:)/i.test(href) ? href : shown.a,
    q: shown.q || tag === 'BLOCKQUOTE' || hasClass(element, 'tk-q', 'mquote'),
    pre: shown.pre || pre,
    code: shown.code || pre,
  };
}
