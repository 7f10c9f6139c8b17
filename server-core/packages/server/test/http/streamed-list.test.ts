import assert from 'node:assert/strict';
import type { ServerResponse } from 'node:http';
import { PassThrough } from 'node:stream';
import { test } from 'node:test';
import { PORTION_BYTES, writeList } from '../../src/http/streamed-list.ts';

test('a long list to a fast reader leaves others their turns', async () => {
  const res = Object.assign(new PassThrough(), { setHeader() {} });
  let bytes = 0;
  res.on('data', (chunk: Buffer) => {
    bytes += chunk.length;
  });
  const items = Array(20).fill(JSON.stringify('x'.repeat(PORTION_BYTES)));
  let turns = 0;
  let other = setImmediate(function take() {
    turns++;
    other = setImmediate(take);
  });
  await writeList({ res: res as unknown as ServerResponse, untilSafe: async () => {} }, 'list', items);
  clearImmediate(other);
  assert.ok(bytes > 20 * PORTION_BYTES);
  assert.ok(turns >= 20, `${turns} turns`);
});
