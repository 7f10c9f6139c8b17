import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TrafficMeter, trafficCatOfMime, trafficDayKey } from '@tarvesk/client';

const day = (date: number) => new Date(2026, 2, date, 12).getTime();

test('a summary adds up days, weeks and months by category', () => {
  const meter = new TrafficMeter();
  meter.add('video', 100, 1, day(31));
  meter.add('no such category', 10, 0, day(25));
  meter.add('app', 5, 0, day(24));
  meter.add('app', -3, Number.NaN, day(31));

  const summary = meter.summary(day(31), 7);
  assert.deepEqual(summary.sums.today, { rx: 100, tx: 1, total: 101 });
  assert.equal(summary.sums.week.total, 111);
  assert.equal(summary.sums.month.total, 116);
  assert.equal(summary.since, trafficDayKey(day(24)));
  assert.deepEqual(
    summary.series.map(({ total }) => total),
    [10, 0, 0, 0, 0, 0, 101],
  );
  meter.flush();
});

test('a flush saves changes once and keeps the newest 400 days', () => {
  const meter = new TrafficMeter();
  let saved = 0;
  meter.onChange = async () => {
    saved++;
    throw new Error('диск полон');
  };
  for (let i = 0; i < 401; i++) meter.add('app', 1, 0, new Date(2025, 0, 1 + i, 12).getTime());
  meter.flush();
  meter.flush();
  assert.equal(saved, 1);
  assert.equal(Object.keys(meter.days).length, 400);
  assert.equal(meter.days['2025-01-01'], undefined);

  const merged = new TrafficMeter();
  merged.add('app', 1, 0, new Date(2025, 0, 2, 12).getTime());
  merged.merge({ ...meter.toJSON() });
  assert.deepEqual(merged.days['2025-01-02']?.app, { rx: 2, tx: 0 });
  merged.flush();
});

test('attachments count by what they are', () => {
  const cats = [
    trafficCatOfMime('application/ogg', { voice: true }),
    trafficCatOfMime('IMAGE/png'),
    trafficCatOfMime(null),
  ];
  assert.deepEqual(cats, ['audio', 'image', 'file']);
});
