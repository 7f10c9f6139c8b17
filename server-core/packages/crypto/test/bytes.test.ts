/*
 * Checks the hex and text helpers against Node's Buffer and TextEncoder. The two hex
 * implementations, one for Node and one portable, must agree on malformed input as well as on good
 * input. The lenient reader gives bytes for a damaged text where the strict one throws.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bytesToHex, hexToBytes, hexToBytesStrict, randomBytes, textEqual, utf8 } from '../src/bytes.ts';
import * as nodeHex from '../src/hex/node.ts';
import * as portableHex from '../src/hex/portable.ts';

test('hex texts are read back, in either case and at any length', () => {
  for (const length of [0, 1, 32, 33, 70_000]) {
    const bytes = randomBytes(length);
    const hex = bytesToHex(bytes);
    assert.equal(hex, Buffer.from(bytes).toString('hex'));
    assert.equal(portableHex.encodeHex(bytes), hex);
    for (const text of [hex, hex.toUpperCase()]) {
      assert.deepEqual(hexToBytes(text), bytes);
      assert.deepEqual(hexToBytesStrict(text), bytes);
      assert.deepEqual(portableHex.decodeHex(text), bytes);
    }
  }
});

test('only the strict reader refuses a malformed hex text', () => {
  // A wide character at index 100, in the middle of good digits: 202 characters, so 101 bytes, of
  // which byte 50 is the malformed pair.
  const wide = `${'00'.repeat(50)}я0${'11'.repeat(50)}`;
  // The low byte of this letter's code is the digit 1.
  const likeDigit = wide.replace('я', 'б');
  for (const bad of ['abc', 'zz00', 'ab cd0', wide, likeDigit]) {
    assert.throws(() => hexToBytesStrict(bad), SyntaxError);
    // The length depends on the text alone, with an odd digit dropped: 'abc' gives 1 byte.
    assert.equal(hexToBytes(bad).length, bad.length >> 1);
    assert.deepEqual(nodeHex.decodeHex(bad), portableHex.decodeHex(bad));
  }
  // Reading goes on after a bad pair, so the last byte is still right.
  assert.equal(hexToBytes(wide)[100], 0x11);
});

test('texts of different lengths are never equal', () => {
  assert.equal(textEqual('ключ', 'ключ'), true);
  assert.equal(textEqual('ключ', 'ключи'), false);
  assert.equal(textEqual('', 'a'), false);
});

test('texts of every length become UTF-8 bytes of their own', () => {
  // The lone surrogate has no UTF-8 form and is encoded as U+FFFD. The euro sign takes three
  // bytes, so the long texts have 768 and 771.
  for (const text of ['', 'я', '\ud800', '€'.repeat(256), '€'.repeat(257)]) {
    const bytes = utf8(text);
    // A second call must not overwrite the first result, as it would if both were views of one
    // reused buffer.
    utf8('later');
    assert.deepEqual(bytes, new TextEncoder().encode(text));
  }
});
