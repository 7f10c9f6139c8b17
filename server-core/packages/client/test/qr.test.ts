import assert from 'node:assert/strict';
import { test } from 'node:test';
import { qrRuns, qrSvg, utf8Bytes } from '@tarvesk/client/qr';
import jsqr from 'jsqr';

const ADDRESS = 'tarvesk://add/алиса:example.org?имя=Алиса';
const EMBLEM = 'emblem.png?a="1"&b=<2>';

// jsqr's types describe a module of the other kind.
const read = jsqr as unknown as typeof jsqr.default;

/** Draws the rectangles of the document's path, as a camera would see them. */
function scan(svg: string): string | undefined {
  const SCALE = 4;
  const side = Number(/viewBox="0 0 (\d+)/.exec(svg)?.[1]) * SCALE;
  const pixels = new Uint8ClampedArray(side * side * 4).fill(255);
  for (const [, x, y, length] of svg.matchAll(/M(\d+) (\d+)h(\d+)v1h-\3z/g)) {
    for (let row = Number(y) * SCALE; row < (Number(y) + 1) * SCALE; row++) {
      const start = row * side + Number(x) * SCALE;
      for (let at = start; at < start + Number(length) * SCALE; at++) pixels.set([0, 0, 0], at * 4);
    }
  }
  const found = read(pixels, side, side);
  return found ? Buffer.from(found.binaryData).toString() : undefined;
}

test('each character takes its bytes in UTF-8, a lone surrogate three of its own', () => {
  assert.deepEqual(utf8Bytes('aя€😀'), [...Buffer.from('aя€😀')]);
  assert.deepEqual(utf8Bytes('\ud800'), [0xed, 0xa0, 0x80]);
});

for (const logo of [undefined, EMBLEM]) {
  test(`the code reads ${logo ? 'around an emblem' : 'without an emblem'}`, () => {
    assert.equal(scan(qrSvg(ADDRESS, { logo })), ADDRESS);
  });
}

test('an emblem raises the level, leaves a window in the middle and is written escaped', () => {
  const { size, hole, runs } = qrRuns(ADDRESS, 'L', { logo: true });
  assert.ok(size > qrRuns(ADDRESS, 'L').size);
  assert.ok(hole && hole.x * 2 + hole.w === size && hole.x === hole.y);
  const middle = runs[(size - 1) / 2] ?? [];
  assert.ok(middle.every(([x, length]) => x + length <= hole.x || x >= hole.x + hole.w));
  assert.match(qrSvg(ADDRESS, { logo: EMBLEM }), /href="emblem\.png\?a=&quot;1&quot;&amp;b=&lt;2>"/);
});

test('a size is written only when one is asked for', () => {
  assert.doesNotMatch(qrSvg('a'), /^<svg[^>]* width/);
  assert.match(qrSvg('a', { px: 256 }), /^<svg[^>]* width="256" height="256"/);
});
