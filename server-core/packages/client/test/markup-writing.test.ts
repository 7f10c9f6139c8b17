import assert from 'node:assert/strict';
import { test } from 'node:test';
import fc from 'fast-check';
import {
  type DomOptions,
  type FormattedRun,
  htmlToMarkup,
  runsToMarkup,
  stripMarkup,
} from '../src/markup/index.ts';

const flags = (names: string, a?: string) => ({
  a,
  ...Object.fromEntries(names.split(' ').map((name) => [name, true])),
});

for (const [name, runs, expected] of [
  ['italic inside a word', [{ s: 'ab' }, { s: 'cd', f: flags('i') }], 'ab__cd__'],
  [
    'no mark around a space alone',
    [
      { s: 'a', f: flags('b') },
      { s: ' ', f: flags('b code') },
      { s: 'b', f: flags('b') },
    ],
    '**a** **b**',
  ],
  [
    'what differs closes, what stays the same stays open',
    [{ s: 'a', f: flags('b i') }, { s: 'b', f: flags('b s') }, { s: 'c' }],
    '**__a__~~b~~**c',
  ],
  ['a link', [{ s: 'x]', f: flags('b', 'https://h/(a b)') }], '[**x\\]**](https://h/%28a%20b%29)'],
  [
    'code with a backtick',
    [
      { s: 'a`', f: flags('code') },
      { s: 'b', f: flags('code') },
    ],
    'a``b`',
  ],
  [
    'a code block with an empty line and a fence in it',
    [{ s: 'a\n', f: flags('pre code') }, { s: '\n' }, { s: '```\n', f: flags('pre') }, { s: 'end' }],
    '```\na\n\n`\u200b``\n```\nend',
  ],
  ['a quote', [{ s: 'a', f: flags('q') }, { s: 'b\nc', f: flags('q b') }, { s: 'd' }], '> a**b**\n**c**d'],
] as const satisfies readonly (readonly [string, readonly FormattedRun[], string])[]) {
  test(`formatted runs: ${name}`, () => assert.equal(runsToMarkup(runs), expected));
}

test('whatever the formatting, the words stay', () => {
  const kinds = fc.subarray(['b', 's', 'sp', 'q', 'code', 'pre']);
  const run = fc.record({
    s: fc.string({ unit: fc.constantFrom('a', 'b', ' ', '\n'), minLength: 1, maxLength: 5 }),
    f: kinds.map((names) => flags(names.join(' '))),
  });
  const words = (text: string) => text.replace(/\s/g, '');
  fc.assert(
    fc.property(fc.array(run), (runs) => {
      assert.equal(words(stripMarkup(runsToMarkup(runs))), words(runs.map(({ s }) => s).join('')));
    }),
  );
});

type Style = Record<string, string>;

/** As much of a document tree as the walk reads: texts, and elements with attributes, computed style and children. */
class FakeNode {
  parentNode: FakeNode | null = null;
  readonly nodeType: number;
  readonly nodeValue: string | null;
  readonly tagName: string;
  readonly attributes: Style;
  readonly childNodes: FakeNode[];

  constructor(tag: string, attributes: Style, children: readonly (FakeNode | string)[]) {
    this.nodeType = tag ? 1 : 3;
    this.nodeValue = tag ? null : (attributes.text ?? '');
    this.tagName = tag;
    this.attributes = attributes;
    this.childNodes = children.map((child) =>
      typeof child === 'string' ? new FakeNode('', { text: child }, []) : child,
    );
    for (const child of this.childNodes) child.parentNode = this;
  }
  get classList() {
    return { contains: (name: string) => (this.attributes.class ?? '').split(' ').includes(name) };
  }
  get nextSibling(): FakeNode | null {
    const siblings = this.parentNode?.childNodes ?? [];
    return siblings[siblings.indexOf(this) + 1] ?? null;
  }
  get previousElementSibling(): FakeNode | null {
    const siblings = this.parentNode?.childNodes ?? [];
    return siblings.slice(0, siblings.indexOf(this)).findLast(({ nodeType }) => nodeType === 1) ?? null;
  }
  getAttribute(name: string) {
    return this.attributes[name] ?? null;
  }
}
const el = (tag: string, attributes: Style, ...children: (FakeNode | string)[]) =>
  new FakeNode(tag, attributes, children);
const markupOf = (options: DomOptions, ...children: (FakeNode | string)[]) =>
  htmlToMarkup(el('DIV', {}, ...children) as unknown as Node, options);

const styles = {
  getComputedStyle: (node: unknown) => computed(node as FakeNode),
} as unknown as DomOptions['win'];
function computed({ attributes }: FakeNode): Style {
  const initial = {
    display: 'inline',
    fontWeight: '400',
    fontStyle: 'normal',
    fontFamily: 'serif',
    whiteSpace: 'normal',
  };
  return { ...initial, ...JSON.parse(attributes.style ?? '{}') };
}
const styled = (style: Style) => ({ style: JSON.stringify(style) });

for (const [name, children, expected] of [
  [
    'paragraphs, white space and formatting',
    [
      el('P', {}, '  one \n  ', el('B', {}, 'two ')),
      '\n',
      el('P', {}, el('A', { href: 'https://h' }, 'three')),
      ' ',
    ],
    'one **two **\n\n[three](https://h)',
  ],
  [
    'nested lists',
    [
      el(
        'OL',
        { start: '3' },
        el('LI', {}, el('P', {}, 'a'), el('UL', {}, el('LI', {}, 'b'))),
        el('LI', {}, 'c'),
      ),
    ],
    '3. a\n  • b\n4. c',
  ],
  [
    'a table, a rule, emoji and pictures',
    [
      el('TABLE', {}, el('TR', {}, el('TD', {}, 'a'), el('TD', {}, 'b'))),
      el('HR', {}),
      el('IMG', { alt: '😀' }),
      el('IMG', { alt: 'a photograph' }),
      el('SCRIPT', {}, 'x'),
    ],
    'a\tb\n\n———\n\n😀',
  ],
  [
    'a message that was copied from the chat',
    [
      el('SPAN', { class: 'spoiler' }, 's'),
      el('BLOCKQUOTE', { class: 'mquote' }, 'q'),
      el('PRE', { class: 'mpre' }, 'a\n\n  b'),
    ],
    '||s||\n\n> q\n\n```\na b\n```',
  ],
] as const) {
  test(`pasted HTML: ${name}`, () => assert.equal(markupOf({ win: null }, ...children), expected));
}

test('computed styles count before tags', () => {
  const bold = styled({ fontWeight: '700' });
  const text = markupOf(
    { win: styles },
    el('B', styled({ fontWeight: 'normal' }), 'thin '),
    el('SPAN', bold, 'fat', el('SPAN', styled({ display: 'none' }), 'hidden')),
    el('PRE', styled({ display: 'block', whiteSpace: 'pre', fontFamily: 'JetBrains Mono' }), 'a\n  b'),
  );
  assert.equal(text, 'thin **fat**\n\n```\na\n  b\n```');
});

test('the message field is taken as it is, without the line break at its end', () => {
  const field = [el('DIV', {}, 'a  b', el('BR', {}), 'c'), el('DIV', {}, 'd', el('BR', {}))];
  assert.equal(markupOf({ mode: 'composer', win: null }, ...field), 'a  b\nc\nd');
  assert.equal(markupOf({ mode: 'composer', win: null }, 'a', el('BR', { class: 'tk-tail' }), 'b'), 'ab');
});
