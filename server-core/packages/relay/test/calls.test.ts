/*
 * Checks the rules of the relay's call table without any network: who may join a full call, what a
 * slow leg misses, and when a leg is cut off. The legs merely note what they hear, and some of
 * them never report a frame as taken. Where time matters, the test passes its own clock to the
 * table and moves it by hand. The last test sets `memory.room`, which is shared by the whole
 * process and isn't put back, so a test added after it would run with that limit.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Owner } from '@tarvesk/basics';
import { memory } from '@tarvesk/basics/memory';
import { type CallLeg, createCallTable } from '@tarvesk/relay';

const MEBIBYTE = 2 ** 20;

class Leg implements CallLeg<string> {
  readonly owner: Owner;
  heard: string[] = [];
  closed = false;
  constructor(network = 'school') {
    this.owner = [network];
  }
  takesAll = true;
  /**
   * Notes the frame in any case, but calls `taken` only if the leg takes all. Otherwise the table
   * must regard the frame as still under way.
   */
  send = (frame: string, taken: () => void) => {
    this.heard.push(frame);
    if (this.takesAll) taken();
  };
  drop = () => {
    this.closed = true;
  };
}

test('a newcomer to a full call takes the place of a leg that has long been silent', () => {
  let now = 0;
  const table = createCallTable<Leg, string>({ maxLegs: 2, now: () => now });
  const [first, second, third, fourth] = [new Leg(), new Leg(), new Leg(), new Leg()];
  assert.ok(table.join('c', first) && table.join('c', second));
  now = 4_999;
  assert.equal(table.join('c', third), false);
  // This frame renews the second leg at 4,999. At 5,000 it has been silent for 1 ms and the first
  // leg for 5,000 ms, so the newcomer gets the first one's place.
  table.forward(second, 'слышно?');
  now = 5_000;
  assert.equal(table.join('c', third), true);
  assert.deepEqual([first.closed, second.closed], [true, false]);
  table.forward(first, 'из прошлого');
  table.forward(third, 'слышно');
  assert.deepEqual(second.heard, ['слышно']);
  assert.equal(table.join('c', fourth), false);
  // Leaving again after having been pushed out must do no harm. Once the other two have left, the
  // empty call is gone as well.
  table.leave(first);
  for (const leg of [second, third]) table.leave(leg);
  assert.equal(table.calls.size, 0);
});

test('a slow leg loses frames, and nobody else does', () => {
  const table = createCallTable<Leg, string>({ maxLegs: 4 });
  const [speaker, quick, slow] = [new Leg(), new Leg(), new Leg()];
  slow.takesAll = false;
  for (const leg of [speaker, quick, slow]) table.join('c', leg);
  const picture = 'x'.repeat(4 * MEBIBYTE);
  for (const frame of [picture, 'кадр']) table.forward(speaker, frame);
  // The slow leg is handed the picture but never takes it, so the next frame skips it, while the
  // quick leg gets both.
  assert.deepEqual([quick.heard, slow.heard], [[picture, 'кадр'], [picture]]);
  assert.equal(slow.closed, false);
});

test('short frames for a leg that takes none do not fill the memory', () => {
  let now = 0;
  const table = createCallTable<Leg, string>({ maxLegs: 2, now: () => now });
  const [speaker, stuck] = [new Leg(), new Leg()];
  stuck.takesAll = false;
  for (const leg of [speaker, stuck]) table.join('c', leg);
  for (let second = 0; second < 10; second++) {
    now += 1000;
    // Empty frames carry no bytes, so a limit on payload alone would never stop them. Of the
    // 10,000 sent, fewer than 5,000 may be handed to the stuck leg.
    for (let n = 0; n < 1000; n++) table.forward(speaker, '');
  }
  assert.ok(stuck.heard.length < 5000, `${stuck.heard.length} frames`);
});

test('a leg that floods its call is cut off', () => {
  const table = createCallTable<Leg, string>({ maxLegs: 2, now: () => 0 });
  const [speaker, other] = [new Leg(), new Leg()];
  for (const leg of [speaker, other]) table.join('c', leg);
  // The clock stands still, so all frames fall into one moment. The 2,000th still passes; the next
  // is not forwarded and costs the speaker its place.
  for (let n = 0; n < 2000; n++) table.forward(speaker, '');
  assert.deepEqual([other.heard.length, speaker.closed], [2000, false]);
  table.forward(speaker, '');
  assert.deepEqual([other.heard.length, speaker.closed, table.has(speaker)], [2000, true, false]);
});

test('the slow legs of many calls together stay within the relay’s memory', () => {
  memory.room = 256 * MEBIBYTE;
  const table = createCallTable<Leg, string>({ maxLegs: 2 });
  const slow = Array.from({ length: 100 }, (_, i) => {
    const [speaker, leg] = [new Leg(), new Leg()];
    leg.takesAll = false;
    for (const end of [speaker, leg]) table.join(`call ${i}`, end);
    table.forward(speaker, 'x'.repeat(3 * MEBIBYTE));
    return leg;
  });
  const kept = slow.filter(({ closed }) => !closed);
  // Each slow leg holds 3 MiB. 85 of them make 255 MiB, and one more would exceed the 256 MiB, so
  // 15 of the 100 are closed.
  assert.equal(kept.length, 85);
});
