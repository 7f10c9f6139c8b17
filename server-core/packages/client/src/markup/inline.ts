/**
 * Finds marks, links and code within one paragraph or quote. Strangers write such texts, so each search is bounded or made only
 * once: no text may hold up the app.
 */
import { BARE_LINK, ESCAPABLE, LINK_START, MARKS, type Mark, type MarkupNode } from './types.ts';

const MAX_DEPTH = 6;
const MAX_LABEL = 2000;
const MAX_LINK = 4200;
const MAX_BARE_LINK = 4096;

const ESCAPED = new RegExp(ESCAPABLE);
const BARE_LINK_HERE = new RegExp(LINK_START + BARE_LINK, 'iy');
const TARGET_HERE = /((?:https?:\/\/|mailto:)[^\s()]{1,2048})\)/iy;
const WORD = /[\p{L}\p{N}]/u;

interface Scan {
  readonly text: string;
  readonly depth: number;
  /** Marks that are not closed in the rest of the text. Each one is looked for only once. */
  readonly unclosed: Set<Mark>;
  /** For each position, where a link label that starts there would end. */
  labels?: Labels;
  /** The link target that was read last. Many "[" may lead to the same target. */
  target?: { readonly at: number; readonly href: string | null };
}

interface Labels {
  readonly end: Int32Array;
  readonly items: Int32Array;
}

/** The result of a rule: a node and the position after it, or only the position up to which the text is ordinary. */
type Found = number | { readonly node: MarkupNode; readonly to: number };
type Rule = (scan: Scan, at: number) => Found;

const isWord = (unit: string | undefined): boolean => unit !== undefined && WORD.test(unit);
const isSpace = (unit: string | undefined): boolean => unit !== undefined && /\s/.test(unit);
/** Italic and underline act at word edges only: snake__case__name and C++ stay as they are. */
const needsEdge = (mark: Mark): boolean => mark === '__' || mark === '++';

function escaped({ text }: Scan, at: number): Found {
  const next = text[at + 1];
  return next && ESCAPED.test(next) ? { node: { t: 'text', s: next }, to: at + 2 } : at + 1;
}

function bareLink({ text }: Scan, at: number): Found {
  BARE_LINK_HERE.lastIndex = at;
  return BARE_LINK_HERE.test(text) ? Math.min(BARE_LINK_HERE.lastIndex, at + MAX_BARE_LINK) : at + 1;
}

/** The backtick that closes the code opened at a position, or -1. */
function codeEnd(text: string, at: number): number {
  const close = text.indexOf('`', at + 1);
  return close > at + 1 ? close : -1;
}

function code({ text }: Scan, at: number): Found {
  const close = codeEnd(text, at);
  return close < 0 ? at + 1 : { node: { t: 'code', s: text.slice(at + 1, close) }, to: close + 1 };
}

/** Finds for each position the next "]", line end or unfinished escape, and how many characters lie before it. */
function readLabels(text: string): Labels {
  const end = new Int32Array(text.length + 2).fill(text.length);
  const items = new Int32Array(text.length + 2);
  for (let at = text.length - 1; at >= 0; at--) {
    const unit = text[at];
    const pair = unit === '\\';
    const stops = unit === ']' || unit === '\n' || (pair && !/./.test(text[at + 1] ?? ''));
    const next = at + (pair ? 2 : 1);
    end[at] = stops ? at : (end[next] ?? 0);
    items[at] = stops ? 0 : (items[next] ?? 0) + 1;
  }
  return { end, items };
}

function targetAt(scan: Scan, at: number): string | null {
  if (scan.target?.at !== at) {
    TARGET_HERE.lastIndex = at;
    scan.target = { at, href: TARGET_HERE.exec(scan.text)?.[1] ?? null };
  }
  return scan.target?.href ?? null;
}

function link(scan: Scan, at: number): Found {
  const { text, depth } = scan;
  if (depth >= MAX_DEPTH) return at + 1;
  scan.labels ??= readLabels(text);
  const end = scan.labels.end[at + 1] ?? 0;
  const items = scan.labels.items[at + 1] ?? 0;
  if (items < 1 || items > MAX_LABEL || !text.startsWith('](', end)) return at + 1;
  const href = targetAt(scan, end + 2);
  if (href === null) return at + 1;
  const to = end + 2 + href.length + 1;
  if (to - at > MAX_LINK) return at + 1;
  return { node: { t: 'a', href, c: parseInline(text.slice(at + 1, end), depth + 1) }, to };
}

const markAt = (text: string, at: number): Mark | null => {
  const pair = text.slice(at, at + 2);
  return Object.hasOwn(MARKS, pair) ? (pair as Mark) : null;
};

/** The first position from `from` on where the mark may close; -1 when there is none. */
function findClose(text: string, mark: Mark, from: number): number {
  for (let at = from; at + 2 <= text.length; at++) {
    if (text[at] === '\\') at++;
    else if (text[at] === '`') at = Math.max(at, codeEnd(text, at));
    else if (text.startsWith(mark, at)) {
      if (!needsEdge(mark) || !(isSpace(text[at - 1]) || isWord(text[at + 2]))) return at;
      at++;
    }
  }
  return -1;
}

function marked(scan: Scan, at: number): Found {
  const { text, depth, unclosed } = scan;
  const mark = markAt(text, at);
  if (!mark) return at + 1;
  const start = at + 2;
  if (needsEdge(mark) && (isWord(text[at - 1]) || start >= text.length || isSpace(text[start]))) return start;
  if (depth >= MAX_DEPTH || unclosed.has(mark)) return at + 1;

  const close = findClose(text, mark, start);
  if (close < 0) unclosed.add(mark);
  if (close <= start) return at + 1;
  return { node: { t: MARKS[mark], c: parseInline(text.slice(start, close), depth + 1) }, to: close + 2 };
}

const RULES = new Map<string, Rule>([
  ['\\', escaped],
  ...[...'hHwW'].map((unit): [string, Rule] => [unit, bareLink]),
  ['`', code],
  ['[', link],
  ...[...'*_+~|'].map((unit): [string, Rule] => [unit, marked]),
]);

export function parseInline(text: string, depth = 0): MarkupNode[] {
  const scan: Scan = { text, depth, unclosed: new Set() };
  const nodes: MarkupNode[] = [];
  let plain = '';
  let from = 0;
  let at = 0;
  while (at < text.length) {
    const found = RULES.get(text[at] ?? '')?.(scan, at) ?? at + 1;
    if (typeof found === 'number') {
      at = found;
      continue;
    }
    plain += text.slice(from, at);
    if (found.node.t === 'text') plain += found.node.s;
    else {
      if (plain) nodes.push({ t: 'text', s: plain });
      nodes.push(found.node);
      plain = '';
    }
    from = at = found.to;
  }
  plain += text.slice(from);
  if (plain) nodes.push({ t: 'text', s: plain });
  return nodes;
}
