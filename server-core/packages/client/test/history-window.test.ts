import assert from 'node:assert/strict';
import { test } from 'node:test';
import fc from 'fast-check';
import {
  averageRowHeight,
  captureAnchor,
  diffWindow,
  LoadedRanges,
  recenterAnchor,
  restoreAnchor,
  rowsPerScreen,
  windowAround,
} from '../src/history-window/index.ts';

for (const [total, anchor, rows, start, end] of [
  [0, 5, 10, 0, 0],
  [10, 5, 10, 0, 10],
  [1000, 0, 10, 0, 121],
  [1000, 999, 10, 879, 1000],
  [100_000, 50_000, 2000, 46_000, 54_001],
] as const) {
  test(`the window around row ${anchor} of ${total}`, () =>
    assert.deepEqual(windowAround(total, anchor, rows), { start, end }));
}

test('rows of a screen, from measured heights', () => {
  assert.deepEqual([rowsPerScreen(800, 0), rowsPerScreen(0, 64)], [100, 4]);
  assert.deepEqual([averageRowHeight([0, -5, 'x', 10, 20]), averageRowHeight([])], [15, 64]);
});

test('scrolling moves the window before its edge is seen, but never past the ends of the chat', () => {
  const win = windowAround(1000, 500, 20);
  assert.equal(recenterAnchor(win, { first: 490, last: 510 }, 20, 1000), -1);
  assert.equal(
    recenterAnchor(win, { first: win.start + 39, last: win.start + 50 }, 20, 1000),
    win.start + 44,
  );
  assert.equal(recenterAnchor({ start: 0, end: 121 }, { first: 0 }, 20, 1000), -1);
  assert.equal(recenterAnchor({ start: 879, end: 1000 }, { first: 990, last: 999 }, 20, 1000), -1);
  assert.deepEqual(diffWindow({ start: 0, end: 3 }, { start: 2, end: 5 }), {
    removed: [0, 1],
    added: [3, 4],
  });
});

test('older pages above do not move what the user sees', () => {
  const items = [{ id: 'a' }, { id: 'b' }, { id: 'c' }];
  const anchor = captureAnchor(items, 1, -7);
  assert.deepEqual(restoreAnchor([{ id: 'x' }, { id: 'y' }, ...items], anchor), { index: 3, offset: -7 });
  assert.deepEqual(restoreAnchor([{ id: 'a' }], anchor), { index: 0, offset: -7 });
  assert.deepEqual(restoreAnchor(items, null), { index: 2, offset: 0 });
});

test('ranges that touch are one; a hole is told by its ends', () => {
  const ranges = new LoadedRanges().add(9, 7).add(1, 5);
  assert.deepEqual(ranges.gapAround(6), { from: 6, till: 6 });
  assert.deepEqual(ranges.gapAround(0), { from: null, till: 0 });
  ranges.add(6, 6);
  assert.deepEqual(ranges.toJSON().slices, [{ from: 1, till: 9 }]);
  assert.deepEqual([ranges.covers(8, 2), ranges.covers(8, 10), ranges.gapAround(3)], [true, false, null]);
});

test('a device that follows the requests ends up with the whole chat and nothing it does not have', () => {
  const chat = fc.uniqueArray(fc.integer({ min: 1, max: 300 }), { minLength: 1, maxLength: 60 });
  fc.assert(
    fc.property(chat, fc.nat(300), fc.integer({ min: 1, max: 20 }), (positions, jump, limit) => {
      const seqs = positions.sort((a, b) => a - b);
      const held = new Set<number>();
      const take = (page: number[]) => {
        for (const seq of page) held.add(seq);
        return page;
      };
      let ranges = new LoadedRanges();
      const around = { around: jump, before: limit, after: limit };
      const near = [
        ...seqs.filter((seq) => seq < jump).slice(-limit),
        ...seqs.filter((seq) => seq >= jump).slice(0, limit + 1),
      ];
      ranges.applyPage(take(near), around, 2 * limit + 1);
      for (let turns = 0; !(ranges.atStart && ranges.atEnd); turns++) {
        assert.ok(turns < 200);
        ranges = new LoadedRanges(JSON.parse(JSON.stringify(ranges)));
        for (const seq of seqs) assert.ok(!ranges.has(seq) || held.has(seq), `${seq} is not held`);
        const older = ranges.olderRequest(jump);
        if (older)
          ranges.applyPage(take(seqs.filter((seq) => seq < older.before).slice(-limit)), older, limit);
        const newer = ranges.newerRequest(jump);
        if (newer)
          ranges.applyPage(take(seqs.filter((seq) => seq > newer.after).slice(0, limit)), newer, limit);
      }
      assert.equal(held.size, seqs.length);
    }),
  );
});
