import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseOutsideJson } from '@tarvesk/platform';

const parse = (text: string) => parseOutsideJson(Buffer.from(text), 'too large');
const nested = (depth: number) => '['.repeat(depth) + ']'.repeat(depth);

test('honest JSON is read as it stands', () => {
  for (const value of [
    { a: ['[{'.repeat(500), '\\"['.repeat(500)] },
    Array(1000).fill({ n: [1] }),
    'text',
    null,
  ]) {
    assert.deepEqual(parse(JSON.stringify(value)), value);
  }
  assert.ok(parse(nested(100)));
});

test('whatever a stranger wrote can be turned into a text', () => {
  const value = parse('{"id":{"toString":1,"a":"\\"toString\\""},"n":[{"\\u0076alueOf":{}}]}');
  assert.deepEqual(value, { id: { a: '"toString"' }, n: [{}] });
});

for (const [status, name, text] of [
  [400, 'nested beyond what can be walked through', nested(101)],
  [400, 'nested behind a text that looks like an end', `{"a":"]}\\"]","b":${nested(100)}}`],
  [413, 'a list of countless numbers', `[${'1,'.repeat(250_000)}1]`],
  [413, 'countless empty objects', `[${'{},'.repeat(130_000)}{}]`],
] as const) {
  test(`refused before anything is built: ${name}`, () => {
    assert.throws(() => parse(text), { message: 'too large', status });
  });
}
