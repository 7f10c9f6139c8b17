/** A message's markup as HTML. The host escapes and renders the texts in it. */
import { parseMarkup } from './blocks.ts';
import type { MarkupBlock, MarkupNode } from './types.ts';

export interface HtmlOptions {
  /** Gives the HTML of a text without formatting, with its links and mentions. */
  readonly leaf: (text: string) => string;
  /** Escapes text for HTML content and attribute values. */
  readonly esc: (text: string) => string;
}

function nodeHtml(node: MarkupNode, options: HtmlOptions): string {
  const { leaf, esc } = options;
  switch (node.t) {
    case 'text':
      return leaf(node.s);
    case 'code':
      return `<code class="mcode">${esc(node.s)}</code>`;
    case 'a': {
      const url = esc(node.href);
      return `<a class="lnk" data-url="${url}" title="${url}">${nodesHtml(node.c, options)}</a>`;
    }
    case 'sp':
      return `<span class="spoiler" title="">${nodesHtml(node.c, options)}</span>`;
    default:
      return `<${node.t}>${nodesHtml(node.c, options)}</${node.t}>`;
  }
}

const nodesHtml = (nodes: readonly MarkupNode[], options: HtmlOptions): string =>
  nodes.map((node) => nodeHtml(node, options)).join('');

function blockHtml(block: MarkupBlock, options: HtmlOptions): string {
  switch (block.t) {
    case 'pre':
      return `<pre class="mpre">${options.esc(block.s)}</pre>`;
    case 'q':
      return `<blockquote class="mquote">${nodesHtml(block.c, options)}</blockquote>`;
    case 'p':
      return `<span class="mpar">${nodesHtml(block.c, options)}</span>`;
  }
}

export const markupToHtml = (text: string | null | undefined, options: HtmlOptions): string =>
  parseMarkup(text)
    .map((block) => blockHtml(block, options))
    .join('');
