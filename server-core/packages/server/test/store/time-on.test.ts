import assert from 'node:assert/strict';
import { test } from 'node:test';
import { endOfWait, noteTime, Store } from '../../src/store/index.ts';

const HOUR = 3_600_000;
/** When somebody signed in. */
const THEN = Date.parse('2026-01-01');
const LONG = THEN / HOUR;

/** `shown`: from when until when the server was on, by its clock, in hours since then. */
for (const [name, onHours, shown] of [
  ['killed every hour', 39.5, Array.from({ length: 80 }, (_, i) => i / 2)],
  ['off for a month', 2, [-24, 1, 720, 721]],
  ['off each weekend', 360, [0, 120, 168, 288, 336, 456]],
  ['started without the time', 2, [-24, 1, -LONG, 1 - LONG]],
  ['started without the time after a month', 3, [-24, 1, -LONG, 1 - LONG, 720, 721]],
  ['years ahead for an hour', 3, [-24, 1, LONG, LONG + 1, 2, 3]],
  ['ten days ahead until an hour before', 1, [-24, 239, -1, 1]],
] as const)
  test(`a wait lasts for the time that the server is on: ${name}`, () => {
    let now = 0;
    const store = new Store('', { now: () => now });
    for (const [i, hours] of shown.entries()) {
      now = THEN + hours * HOUR;
      // While it is on, this happens each minute.
      if (i % 2) store._meta('checked-at', String(now));
      noteTime(store, now);
    }
    assert.equal((endOfWait(store, THEN, 0) - now) / HOUR, -onHours);
  });
