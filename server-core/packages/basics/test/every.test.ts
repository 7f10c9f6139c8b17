import assert from 'node:assert/strict';
import { test } from 'node:test';
import { every } from '@tarvesk/basics';

test('a pass never overlaps itself, and a failing one stops nothing', async (t) => {
  t.mock.timers.enable({ apis: ['setInterval'] });
  const lines: string[] = [];
  const first = Promise.withResolvers<void>();
  let passes = 0;
  const job = every('sweep', 1000, () => (++passes === 1 ? first.promise : undefined), {
    log: (line) => lines.push(line),
  });
  t.mock.timers.tick(3000);
  assert.equal(passes, 1);
  first.reject(new Error('disk full'));
  await job.run();
  assert.deepEqual(lines, ['sweep: disk full']);

  t.mock.timers.tick(1000);
  assert.equal(passes, 2);
  job.stop();
  t.mock.timers.tick(5000);
  assert.equal(passes, 2);
});

test('a period that is no number is refused rather than run without a pause', () => {
  assert.throws(() => every('poll', Number.NaN, () => {}), /poll/);
});

test('a period longer than the longest timer runs at that, not each millisecond', (t) => {
  const timer = t.mock.method(globalThis, 'setInterval');
  every('yearly', 365 * 86_400_000, () => {}).stop();
  assert.equal(timer.mock.calls[0]?.arguments[1], 2 ** 31 - 1);
});
