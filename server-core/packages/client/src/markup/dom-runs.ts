/** Reads formatted text from a document tree: the host's message field, or HTML from the clipboard. */
import { flagsOf, hasClass, tagOf, tags } from './dom-flags.ts';
import { type FormattedRun, type RunFlags, runsToMarkup } from './runs.ts';

type StyleSource = Pick<Window, 'getComputedStyle'>;

export interface DomOptions {
  /** "paste": HTML of another program. "composer": the host's message field, whose text is taken unchanged. */
  readonly mode?: 'paste' | 'composer';
  /** The window that computes styles. Null: styles are not read. Absent: the window of the page. */
  readonly win?: StyleSource | null;
}

const SKIP = tags(
  'SCRIPT STYLE HEAD TITLE META LINK NOSCRIPT TEMPLATE IFRAME OBJECT SVG CANVAS VIDEO AUDIO BUTTON INPUT SELECT TEXTAREA',
);
const PARA = tags('P H1 H2 H3 H4 H5 H6 UL OL PRE BLOCKQUOTE TABLE HR');
const BLOCK = tags('block list-item table table-row table-caption flex grid flow-root');
const BLOCK_TAGS = new Set([...PARA, ...tags('DIV LI TR SECTION ARTICLE HEADER FOOTER')]);

const ELEMENT = 1;
const TEXT = 3;

const isElement = (node: Node): node is Element => node.nodeType === ELEMENT;

/** Collects formatted pieces of text. Line breaks appear only between them, never at the start or the end. */
class RunWriter {
  readonly runs: FormattedRun[] = [];
  private last = '\n';
  private endingBreaks = 0;
  private pendingBreaks = 0;
  private glued = false;

  /** Whether a space here would be the first character of a line, or follow another space. */
  get spaced(): boolean {
    return this.pendingBreaks > 0 || this.last === '\n' || this.last === ' ';
  }

  text(s: string, f?: RunFlags): void {
    if (!s) return;
    const breaks = this.runs.length > 0 ? this.pendingBreaks - this.endingBreaks : 0;
    this.pendingBreaks = 0;
    if (breaks > 0) this.push('\n'.repeat(breaks));
    this.push(s, f);
    if (s.trim() !== '') this.glued = false;
  }

  askBreak(n: number): void {
    if (!this.glued) this.pendingBreaks = Math.max(this.pendingBreaks, n);
  }

  /** Keeps the next block on the same line, as after the bullet of a list item. */
  glue(): void {
    this.glued = true;
  }

  private push(s: string, f?: RunFlags): void {
    this.runs.push(f ? { s, f } : { s });
    this.last = s.at(-1) ?? this.last;
    let breaks = 0;
    while (breaks < s.length && s[s.length - 1 - breaks] === '\n') breaks++;
    this.endingBreaks = breaks === s.length ? this.endingBreaks + breaks : breaks;
  }
}

/** The formatting that an element passes on to its content. */
interface Inherited {
  readonly flags: RunFlags;
  readonly whiteSpace: string;
  readonly inItem: boolean;
}

interface OpenList {
  readonly ordered: boolean;
  next: number;
}

function openList(element: Element): OpenList {
  const start = Number.parseInt(element.getAttribute('start') ?? '', 10);
  return { ordered: tagOf(element) === 'OL', next: Number.isNaN(start) ? 1 : start };
}

/** Whether no text or element follows the node inside the root. */
function isLast(node: Node, root: Node): boolean {
  for (let at: Node | null = node; at && at !== root; at = at.parentNode) {
    for (let next = at.nextSibling; next; next = next.nextSibling) {
      if (isElement(next) || (next.nodeType === TEXT && next.nodeValue)) return false;
    }
  }
  return true;
}

/** The computed style of an element. Null when the element is on no page, as its style is empty then. */
function styleOf(element: Element, win: StyleSource | null): CSSStyleDeclaration | null {
  try {
    const style = win?.getComputedStyle(element);
    return style?.display ? style : null;
  } catch {
    return null;
  }
}

const pageWindow = (): StyleSource | null => (typeof window === 'undefined' ? null : window);

export function domToRuns(
  root: Node,
  { mode = 'paste', win = pageWindow() }: DomOptions = {},
): FormattedRun[] {
  const paste = mode === 'paste';
  const defaultWhiteSpace = paste ? 'normal' : 'pre-wrap';
  const out = new RunWriter();
  const lists: OpenList[] = [];

  function visitText(text: string, { flags, whiteSpace }: Inherited): void {
    const asItIs = /^pre|^break-spaces$/.test(whiteSpace);
    const shown = asItIs ? text : text.replace(/[\t\n\r\f ]+/g, ' ');
    out.text(!asItIs && out.spaced ? shown.replace(/^ /, '') : shown, flags);
  }

  function writePrefix(element: Element, tag: string): void {
    if (tag === 'LI' && paste) {
      const list = lists.at(-1);
      const sign = list?.ordered ? `${list.next++}. ` : '• ';
      out.text('  '.repeat(Math.max(0, lists.length - 1)) + sign);
      out.glue();
    }
    if ((tag === 'TD' || tag === 'TH') && element.previousElementSibling) out.text('\t');
    if (tag === 'HR') out.text('———');
  }

  function visitElement(element: Element, inherited: Inherited): void {
    const tag = tagOf(element);
    if (SKIP.has(tag)) return;
    if (tag === 'BR') visitBreak(element);
    else if (tag === 'IMG') visitPicture(element, inherited);
    else visitContainer(element, tag, inherited);
  }

  /** The message field ends with a line break that the user never typed. That one is left out. */
  function visitBreak(element: Element): void {
    const tail = !paste && (hasClass(element, 'tk-tail') || isLast(element, root));
    if (!tail) out.text('\n');
  }

  /** Emoji are often pictures described by their character. A picture with a longer description is left out. */
  function visitPicture(element: Element, { flags }: Inherited): void {
    const alt = element.getAttribute('alt') ?? '';
    if (alt.length <= 8) out.text(alt, flags);
  }

  function visitContainer(element: Element, tag: string, inherited: Inherited): void {
    const style = styleOf(element, win);
    if (paste && (style?.display === 'none' || style?.visibility === 'hidden')) return;

    const isBlock = element !== root && (style ? BLOCK.has(style.display) : BLOCK_TAGS.has(tag));
    const breaks = paste && PARA.has(tag) && !inherited.inItem ? 2 : 1;
    const isList = tag === 'UL' || tag === 'OL';
    if (isBlock) out.askBreak(breaks);
    if (isList) lists.push(openList(element));
    writePrefix(element, tag);
    const content: Inherited = {
      flags: flagsOf(element, style, inherited.flags),
      whiteSpace: style?.whiteSpace || defaultWhiteSpace,
      inItem: inherited.inItem || tag === 'LI',
    };
    for (const child of element.childNodes) visit(child, content);
    if (isList) lists.pop();
    if (isBlock) out.askBreak(breaks);
  }

  function visit(node: Node, inherited: Inherited): void {
    if (node.nodeType === TEXT) visitText(node.nodeValue ?? '', inherited);
    else if (isElement(node)) visitElement(node, inherited);
  }

  visit(root, { flags: {}, whiteSpace: defaultWhiteSpace, inItem: false });
  return out.runs;
}

/** Removes the blanks at the end of a line. A regular expression would take seconds for a long run of them. */
function withoutEndBlanks(line: string): string {
  let end = line.length;
  while (line[end - 1] === ' ' || line[end - 1] === '\t') end--;
  return line.slice(0, end);
}

export const htmlToMarkup = (root: Node, options?: DomOptions): string =>
  runsToMarkup(domToRuns(root, options))
    .split('\n')
    .map(withoutEndBlanks)
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/^\n+/, '')
    .trimEnd();
