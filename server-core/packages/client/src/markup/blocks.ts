/** Cuts a message text into paragraphs, quotes and code blocks. */
import { parseInline } from './inline.ts';
import { ESCAPABLE, FENCE, type MarkupBlock } from './types.ts';

const MAY_HOLD_MARKUP = new RegExp(`\\*\\*|__|\\+\\+|~~|\\|\\||\`|\\]\\(|\\\\${ESCAPABLE}|(?:^|\\n)>`);
const LANGUAGE = /^([A-Za-z0-9_+#.-]{1,20})\n(?=.)/s;
const QUOTE_LINE = /^> ?(.*)$/;

/** Whether a text may hold markup. Most messages don't, and are spared the parser. */
export const hasMarkup = (text?: string | null): boolean => MAY_HOLD_MARKUP.test(text ?? '');

function codeBlock(body: string): MarkupBlock {
  const lang = LANGUAGE.exec(body)?.[1];
  const s = (lang ? body.slice(lang.length + 1) : body.replace(/^\n/, '')).replace(/\n$/, '');
  return lang ? { t: 'pre', s, lang } : { t: 'pre', s };
}

/** Joins the lines outside code blocks to quotes and paragraphs. */
function parseLines(stretch: string): MarkupBlock[] {
  const runs: { readonly t: 'p' | 'q'; readonly lines: string[] }[] = [];
  for (const line of stretch.split('\n')) {
    const quoted = QUOTE_LINE.exec(line)?.[1];
    const t = quoted === undefined ? 'p' : 'q';
    const run = runs.at(-1);
    if (run?.t === t) run.lines.push(quoted ?? line);
    else runs.push({ t, lines: [quoted ?? line] });
  }
  return runs.map(({ t, lines }) => ({ t, c: parseInline(lines.join('\n')) }));
}

export function parseMarkup(text?: string | null): MarkupBlock[] {
  const source = text ?? '';
  if (!hasMarkup(source)) return [{ t: 'p', c: [{ t: 'text', s: source }] }];

  const pieces = source.split(FENCE);
  if (pieces.length % 2 === 0) pieces.push(pieces.splice(-2).join(FENCE));
  return pieces.flatMap((piece, i) => {
    if (i % 2 === 1) return codeBlock(piece);
    let stretch = piece;
    if (i < pieces.length - 1) stretch = stretch.replace(/\n$/, '');
    if (i > 0) stretch = stretch.replace(/^\n/, '');
    return stretch ? parseLines(stretch) : [];
  });
}
