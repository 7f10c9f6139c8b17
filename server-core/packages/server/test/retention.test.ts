import assert from 'node:assert/strict';
import { test } from 'node:test';
import { clampRetention, isValidRetention, RETENTION_NAMES, retentionSeconds } from '../src/retention.ts';

test('names and custom periods have their seconds', () => {
  assert.deepEqual(RETENTION_NAMES, ['forever', '1y', '6mo', '3mo', '1mo', '2w', '1w', '3d', '1d']);
  for (const [name, seconds] of [
    ['1y', 31_536_000],
    ['6mo', 15_724_800],
    ['1mo', 2_592_000],
    ['1w', 604_800],
    ['1m', 60],
    ['9999m', 599_940],
    ['9999h', 35_996_400],
    ['3650d', 315_360_000],
  ] as const) {
    assert.equal(isValidRetention(name), true, name);
    assert.equal(retentionSeconds(name), seconds, name);
  }
});

test('anything else is not valid and deletes nothing', () => {
  const texts = ['', 'off', '0m', '01d', '10000m', '15M', '1.5h', '3651d', ' 1d', '1 d', '1d\n', 'toString'];
  for (const name of [...texts, null, undefined, 15, ['15m']]) {
    assert.equal(isValidRetention(name), false, String(name));
    assert.equal(retentionSeconds(name), Number.POSITIVE_INFINITY, String(name));
  }
});

test('the shorter of request and maximum holds, the request on a tie', () => {
  for (const [requested, maximum, result] of [
    ['1y', '6mo', '6mo'],
    ['90d', '3mo', '90d'],
    ['2w', 'forever', '2w'],
    ['7d', '1w', '7d'],
    ['off', '1w', '1w'],
    ['1d', 'off', '1d'],
    ['off', undefined, 'forever'],
  ] as const) {
    assert.equal(clampRetention(requested, maximum), result, `${requested} ${maximum}`);
  }
});
