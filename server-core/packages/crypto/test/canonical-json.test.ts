/*
 * Fixes the exact text of canonical JSON, since signatures are made over it and one different
 * character would break them. Each row of the table pairs a value with its only accepted text. The
 * bytes that are made for a shared member are then compared with the plain way of writing the same
 * document.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  canonicalBytes,
  canonicalJson,
  canonicalJsonWithout,
  shareCanonicalBytes,
} from '../src/canonical-json.ts';

// Array indexes, up to 4294967294, come first in numeric order; other names follow by UTF-16 code
// unit. So 10000000000 precedes 4294967295, as '1' sorts before '4', and the emoji, whose first
// unit is 0xd83d, precedes 0xff5e.
for (const [name, value, expected] of [
  ['members at every depth', { b: [{ d: 1, c: 2 }], a: {} }, '{"a":{},"b":[{"c":2,"d":1}]}'],
  ['array indexes first', { a: 1, 10: 1, 9: 1, '01': 1, '-1': 1 }, '{"9":1,"10":1,"-1":1,"01":1,"a":1}'],
  [
    'the largest index and the number after it',
    { '4294967295': 1, '4294967294': 1, '10000000000': 1 },
    '{"4294967294":1,"10000000000":1,"4294967295":1}',
  ],
  ['UTF-16 code units', { '\uff5e': 1, '\u{1f600}': 1, я: 1 }, '{"я":1,"\u{1f600}":1,"\uff5e":1}'],
  ['numbers', [1e21, 1e-7, 1e20, -0, Number.NaN, 0.1], '[1e+21,1e-7,100000000000000000000,0,null,0.1]'],
  ['texts', '"\\/\u0001\n\ud800я', '"\\"\\\\/\\u0001\\n\\ud800я"'],
  ['absent members', { a: undefined, b: [undefined] }, '{"b":[null]}'],
  [
    'a member named __proto__',
    JSON.parse('{"b":1,"__proto__":{"z":1,"a":2}}'),
    '{"__proto__":{"a":2,"z":1},"b":1}',
  ],
] as const) {
  test(`canonical JSON: ${name}`, () => assert.equal(canonicalJson(value), expected));
}

test('a signed object is written without its own signature, but with those inside', () => {
  assert.equal(canonicalJsonWithout({ s: 1, b: { s: 2 }, a: 0 }, 's'), '{"a":0,"b":{"s":2}}');
});

test('a member that is written once for many documents changes nothing around it', () => {
  // The undefined member must vanish from the shared bytes too.
  const event = { b: [{ d: 'я', c: 2 }], a: undefined };
  const around = JSON.parse('{"z":1,"10":1,"9":{"b":1,"a":2},"__proto__":{"y":1}}');
  shareCanonicalBytes(event);
  // The shared event stands among other members, alone, not at all, and inside an array.
  for (const document of [{ ...around, event, none: undefined }, { event }, { to: 'ann' }, [event], null]) {
    assert.equal(new TextDecoder().decode(canonicalBytes(document)), canonicalJson(document));
  }
});

test('a hostile depth is refused', () => {
  assert.throws(() => canonicalJson(JSON.parse('['.repeat(5000) + ']'.repeat(5000))), RangeError);
});
