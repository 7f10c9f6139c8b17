import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { cutOr } from '../src/index.ts';

test('the beginning of a long text doesn’t keep the rest of it in memory', () => {
  setFlagsFromString('--expose-gc');
  const collectGarbage = runInNewContext('gc') as () => void;
  const before = process.memoryUsage().heapUsed;
  const kept = Array.from({ length: 50 }, (_, at) =>
    cutOr(JSON.parse(`"\\ud800${at}${'x'.repeat(1e6)}"`), 48, ''),
  );
  collectGarbage();
  assert.ok(process.memoryUsage().heapUsed - before < 10e6);
  assert.equal(kept[7], `\ud8007${'x'.repeat(46)}`);
});
