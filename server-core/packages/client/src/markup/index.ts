/** The markup of messages: parsing, showing, escaping, and writing it from formatted text. */
export { hasMarkup, parseMarkup } from './blocks.ts';
export { type DomOptions, domToRuns, htmlToMarkup } from './dom-runs.ts';
export { type HtmlOptions, markupToHtml } from './html.ts';
export { escapeMarkup, plainMarkup, stripMarkup } from './plain.ts';
export { type FormattedRun, type RunFlags, runsToMarkup } from './runs.ts';
export { isStruckAll, toggleStrikeAll } from './strike.ts';
export { MARKS, type MarkupBlock, type MarkupNode } from './types.ts';
