import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isRetentionKey,
  makeCustomRetention,
  retentionLabelEn,
  retentionLabelRu,
  retentionMs,
  retentionShortRu,
} from '../src/retention-keys.ts';

const DAY = 86_400_000;

for (const [key, valid, ms, ru, short, en] of [
  ['forever', true, Infinity, 'никогда', '∞', 'never'],
  ['6mo', true, 182 * DAY, '6 месяцев', '6 мес', '6 months'],
  ['1m', true, 60_000, '1 минуту', '1 мин', '1 min'],
  ['11m', true, 660_000, '11 минут', '11 мин', '11 min'],
  ['22h', true, 79_200_000, '22 часа', '22 ч', '22 hours'],
  ['111d', true, 111 * DAY, '111 дней', '111 дн', '111 days'],
  [' 1d ', true, DAY, '1 день', '1 дн', '1 day'],
  ['9999h', true, 9999 * 3_600_000, '9999 часов', '9999 ч', '9999 hours'],
  ['3650d', true, 3650 * DAY, '3650 дней', '3650 дн', '3650 days'],
  [' 1y ', false, Infinity, ' 1y ', ' 1y ', ' 1y '],
  ['3651d', false, Infinity, '3651d', '3651d', '3651d'],
  ['off', false, Infinity, 'off', 'off', 'off'],
  ['toString', false, Infinity, 'toString', 'toString', 'toString'],
  ['01d', false, Infinity, '01d', '01d', '01d'],
  [undefined, false, Infinity, '', '', ''],
] as const) {
  test(`auto-delete period ${JSON.stringify(key)}`, () => {
    assert.deepEqual([isRetentionKey(key), retentionMs(key)], [valid, ms]);
    assert.deepEqual([retentionLabelRu(key), retentionShortRu(key), retentionLabelEn(key)], [ru, short, en]);
  });
}

test('a period is made of a number and a unit, when it is one', () => {
  const made = [makeCustomRetention('15', 'm'), makeCustomRetention(6.9, 'h'), makeCustomRetention('x', 'h')];
  assert.deepEqual([...made, makeCustomRetention(4000, 'd')], ['15m', '6h', null, null]);
});
