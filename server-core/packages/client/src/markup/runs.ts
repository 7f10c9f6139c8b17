/** Writes formatted runs of text, from the message field or the clipboard, as markup. */
import { FENCE, MARKS } from './types.ts';

export interface RunFlags {
  readonly b?: boolean;
  readonly i?: boolean;
  readonly u?: boolean;
  readonly s?: boolean;
  readonly sp?: boolean;
  readonly code?: boolean;
  /** The text belongs to a code block. */
  readonly pre?: boolean;
  /** The text belongs to a quote. */
  readonly q?: boolean;
  /** The target of the link around the text. */
  readonly a?: string | null;
}

export interface FormattedRun {
  readonly s: string;
  readonly f?: RunFlags | null;
}

type Line = FormattedRun[];
/** A mark that is open at the present place of the line. A link has its target in `href`. */
type OpenMark = { readonly text: string; readonly href?: string };

/** Marks from the outermost to the innermost. A link stands around all of them, and code inside. */
const ORDER = ['b', 'i', 'u', 's', 'sp'] as const;
const SIGNS = new Map(Object.entries(MARKS).map(([mark, kind]) => [kind, mark]));

function linesOf(runs: readonly FormattedRun[]): Line[] {
  let line: Line = [];
  const lines = [line];
  for (const { s, f } of runs) {
    for (const [i, piece] of s.split('\n').entries()) {
      if (i > 0) {
        line = [];
        lines.push(line);
      }
      if (piece) line.push({ s: piece, f });
    }
  }
  return lines;
}

/** The marks that a piece of text needs. Mere spaces get none: `__ __` would be shown as it is. */
function wantedMarks({ s, f }: FormattedRun): OpenMark[] {
  const link = f?.a ? [{ text: '[', href: f.a }] : [];
  if (s.trim() === '') return link;
  return [...link, ...ORDER.filter((kind) => f?.[kind]).map((kind) => ({ text: SIGNS.get(kind) ?? '' }))];
}

/** Writes the target of a link. A parenthesis or a space would end it, so both are encoded. */
const writeTarget = (href: string): string =>
  href.replaceAll('(', '%28').replaceAll(')', '%29').replace(/\s/g, '%20');

const closing = ({ text, href }: OpenMark): string => (href === undefined ? text : `](${writeTarget(href)})`);

function writeText({ s, f }: FormattedRun, inLink: boolean): string {
  if (f?.code && s.trim() !== '' && !s.includes('`')) return `\`${s}\``;
  return inLink ? s.replaceAll(']', '\\]') : s;
}

function lineMarkup(line: readonly FormattedRun[]): string {
  let open: OpenMark[] = [];
  let written = '';
  const closeDownTo = (depth: number): void => {
    for (const mark of open.slice(depth).reverse()) written += closing(mark);
    open = open.slice(0, depth);
  };
  for (const piece of line) {
    if (!piece.s) continue;
    const wanted = wantedMarks(piece);
    const differs = wanted.findIndex((mark, i) => mark.text !== open[i]?.text || mark.href !== open[i]?.href);
    closeDownTo(differs < 0 ? wanted.length : differs);
    for (const mark of wanted.slice(open.length)) written += mark.text;
    open = wanted;
    written += writeText(piece, open[0]?.href !== undefined);
  }
  closeDownTo(0);
  return written;
}

const isCode = (line: Line | undefined): boolean => !!line?.length && line.every(({ f }) => f?.pre);
const isQuote = (line: Line): boolean => line.length > 0 && line.every(({ f }) => f?.q);

/** Three backticks inside the code would end the block, so an invisible character is put between them. */
const codeBlock = (lines: readonly string[]): string =>
  `${FENCE}\n${lines.join('\n').replaceAll(FENCE, '`\u200b``')}\n${FENCE}`;

export function runsToMarkup(runs: readonly FormattedRun[]): string {
  const lines = linesOf(runs);
  const written: string[] = [];
  let code: string[] = [];
  const closeCode = (): void => {
    if (code.length > 0) written.push(codeBlock(code));
    code = [];
  };
  for (const [i, line] of lines.entries()) {
    const insideCode = code.length > 0 && line.length === 0 && isCode(lines[i + 1]);
    if (isCode(line) || insideCode) {
      code.push(line.map(({ s }) => s).join(''));
      continue;
    }
    closeCode();
    written.push(isQuote(line) ? `> ${lineMarkup(line)}` : lineMarkup(line));
  }
  closeCode();
  return written.join('\n');
}
