import assert from 'node:assert/strict';
import { test } from 'node:test';
import fc from 'fast-check';
import {
  escapeMarkup,
  hasMarkup,
  isStruckAll,
  type MarkupBlock,
  type MarkupNode,
  markupToHtml,
  parseMarkup,
  plainMarkup,
  stripMarkup,
  toggleStrikeAll,
} from '../src/markup/index.ts';

/** A tree as one line: b(…) for a mark, a[href](…) for a link, «…» for code, ¶ q pre:lang before a block. */
function sketch(nodes: readonly MarkupNode[]): string {
  return nodes
    .map((node) => {
      if (node.t === 'text') return node.s;
      if (node.t === 'code') return `«${node.s}»`;
      return `${node.t}${node.t === 'a' ? `[${node.href}]` : ''}(${sketch(node.c)})`;
    })
    .join('·');
}
const sketchBlock = (block: MarkupBlock): string =>
  block.t === 'pre' ? `pre:${block.lang ?? ''}:${block.s}` : `${block.t}:${sketch(block.c)}`;

for (const [text, ...blocks] of [
  ['', 'p:'],
  ['snake__case__name, A++ and B++', 'p:snake__case__name, A++ and B++'],
  ['__x__ ++y++ (__it__)', 'p:i(x)· ·u(y)· (·i(it)·)'],
  ['__ x__', 'p:__ x__'],
  ['**a**b', 'p:b(a)·b'],
  ['a https://h/a__b__c', 'p:a https://h/a__b__c'],
  ['x:https://h/__b__', 'p:x:https://h/·i(b)'],
  ['**https://h/a**b** c', 'p:b(https://h/a)·b** c'],
  ['**a **b**', 'p:b(a )·b**'],
  ['**a', 'p:**a'],
  ['****a**', 'p:*·b(*a)'],
  ['***a***', 'p:b(*a)·*'],
  ['\\*\\*x\\*\\*', 'p:**x**'],
  ['`a**b`', 'p:«a**b»'],
  ['`a\\`b`', 'p:«a\\»·b`'],
  ['**a`**`b**', 'p:b(a·«**»·b)'],
  ['[x](ftp://y) [x](https://h/c d)', 'p:[x](ftp://y) [x](https://h/c d)'],
  ['[a\\]b](https://h)', 'p:a[https://h](a]b)'],
  ['[[a](MAILTO:b)', 'p:a[MAILTO:b]([a)'],
  [`[${'a'.repeat(2001)}](https://h) [b](https://h)`, `p:[${'a'.repeat(2001)}](https://h) ·a[https://h](b)`],
  ['**__++~~||[a](https://h)||~~++__**', 'p:b(i(u(s(sp(a[https://h](a))))))'],
  ['```js\ncode\n```', 'pre:js:code'],
  ['```js\n```', 'pre::js'],
  ['```code```', 'pre::code'],
  ['a ```b``` c', 'p:a ', 'pre::b', 'p: c'],
  ['a\n```b```\n\nc```', 'p:a', 'pre::b', 'p:\nc```'],
  ['>quote\n> **more**\nplain\n>>x', 'q:quote\n·b(more)', 'p:plain', 'q:>x'],
  ['\\> x', 'p:> x'],
  ['>a\r', 'p:>a\r'],
] as const) {
  test(`markup: ${JSON.stringify(text.slice(0, 60))}`, () =>
    assert.deepEqual(parseMarkup(text).map(sketchBlock), blocks));
}

const hostileText = fc.string({
  unit: fc.constantFrom(...'*_+~|`[]()>\\\n\r a1ж', '](', '](https:', '```', '**', '~~'),
  maxLength: 60,
});
const MARKED = '[**b** `c`](https://h/?a&b) ||s||\n> q\n```js\n<x>\n```';

test('escaped text shows exactly what was written', () => {
  fc.assert(
    fc.property(hostileText, (text) => {
      const blocks = parseMarkup(escapeMarkup(text));
      assert.deepEqual(blocks, [{ t: 'p', c: [{ t: 'text', s: text }] }]);
    }),
    { numRuns: 2000 },
  );
});

test('plain text of markup; links survive escaping whole', () => {
  assert.equal(stripMarkup(MARKED), 'b c s\nq\n<x>');
  assert.equal(plainMarkup('**a\\*\\*b**'), 'a\\**b');
  assert.equal(escapeMarkup('**see https://h/a__b__ "www.x**'), '\\**see https://h/a__b__ "www.x**');
  assert.equal(hasMarkup(undefined), false);
});

test('HTML: the host escapes every text and every target', () => {
  const esc = (s: string) => s.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  assert.equal(
    markupToHtml(MARKED, { esc, leaf: (s) => `{${esc(s)}}` }),
    '<span class="mpar"><a class="lnk" data-url="https://h/?a&amp;b" title="https://h/?a&amp;b"><b>{b}</b>{ }' +
      '<code class="mcode">c</code></a>{ }<span class="spoiler" title="">{s}</span></span>' +
      '<blockquote class="mquote">{q}</blockquote><pre class="mpre">&lt;x></pre>',
  );
});

test('a whole message is struck line by line and back', () => {
  for (const [text, struck, back] of [
    ['  a', '~~  a~~', '  a'],
    ['a~~b\n\n**c**', '~~ab~~\n\n~~**c**~~', 'ab\n\n**c**'],
  ] as const) {
    assert.equal(toggleStrikeAll(text), struck);
    assert.equal(isStruckAll(struck), true);
    assert.equal(toggleStrikeAll(struck), back);
  }
  for (const text of ['', ' \n', '~~a~~ b ~~c~~', '~~a~~\nb', '~~~']) assert.equal(isStruckAll(text), false);
});

/** Quadratic work on 64 KiB takes seconds; linear work a few milliseconds, also on a busy machine. */
const SIZE = 65_536;
const fill = (unit: string): string => unit.repeat(Math.ceil(SIZE / unit.length)).slice(0, SIZE);
for (const unit of [
  '[',
  '[a](',
  '[[[[[[[[x](http://a',
  '**',
  '__a ',
  '**a __b ++c ~~d ||e ',
  '`',
  '\\',
  '~~ ',
  ' ',
  '>\n',
]) {
  test(`64 KiB of ${JSON.stringify(unit)} are no burden`, () => {
    const text = `${fill(unit)}](https://h`;
    // The processor's time: what other programs take of the machine does not count.
    const start = process.cpuUsage();
    parseMarkup(text);
    plainMarkup(text);
    escapeMarkup(text);
    toggleStrikeAll(text);
    const took = process.cpuUsage(start).user / 1000;
    assert.ok(took < 500, `${took} ms`);
  });
}
