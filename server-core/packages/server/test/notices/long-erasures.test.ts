import assert from 'node:assert/strict';
import { mock, type TestContext, test } from 'node:test';
import { createNetwork, startHomeserver } from '../federation/homeserver.ts';
import { drainOne } from '../store/reading.ts';

/** By this clock each piece of work takes long. Otherwise a fast computer would do several pieces in one turn. */
let ms = performance.now();
mock.method(performance, 'now', () => (ms += 10));

const AT_ONCE = 600;

async function chatWithDan(t: TestContext) {
  const home = await startHomeserver(t, createNetwork(), 'home.test');
  const [ann, dan] = [home.user('ann'), home.user('dan')];
  const write = (from: string, msgId: string) =>
    home.store.appendHistory(ann, { envelope: { to: ann, from, msgId } });

  /** The most messages that were erased while others had to wait. */
  async function mostInATurn(erase: () => Promise<unknown>): Promise<number> {
    const count = () => Number(home.store._p('SELECT count(*) AS n FROM purged').get()?.n);
    let [before, most] = [count(), 0];
    function look(): void {
      const now = count();
      most = Math.max(most, now - before);
      before = now;
    }
    let other = setImmediate(function takeTurn() {
      look();
      other = setImmediate(takeTurn);
    });
    await erase();
    clearImmediate(other);
    look();
    return most;
  }
  return { home, ann, dan, write, mostInATurn };
}

test('a long chat goes whole, and leaves others their turns meanwhile', async (t) => {
  const { home, ann, dan, write, mostInATurn } = await chatWithDan(t);
  home.store._tx(() => {
    for (let n = 0; n < 2000; n++) write(n % 4 ? dan : 'eve:far.test', `m${n}`);
  });
  home.store.pushEdit(ann, { msgId: 'm1', envelope: {} });
  const most = await mostInATurn(async () => {
    const purge = home.purgeLocal(ann, dan, ['m2'], []);
    write(dan, 'meanwhile');
    const { removed, msgIds } = await purge;
    assert.deepEqual([removed, msgIds.length, home.heldBy(ann).length], [1500, 1500, 501]);
  });
  assert.ok(most <= AT_ONCE, `${most} in one turn`);
  assert.deepEqual(home.framesOf(ann, 'conv-purge').at(0)?.msgIds, ['m2']);
  assert.equal(drainOne(home.store, 'edit', ann).length, 0);
  assert.ok(home.store.isPurged(ann, 'm1', dan), 'a late retry does not bring it back');
});

test('long lists of messages are erased whole, and leave others their turns meanwhile', async (t) => {
  const { home, ann, dan, write, mostInATurn } = await chatWithDan(t);
  const msgIds = Array.from({ length: 10_000 }, (_, n) => `m${n}`);
  const ends = ['m0', 'm9999'];
  for (const erase of [
    () => home.purgeLocal(ann, dan, msgIds, []),
    () => home.messages.eraseChat(ann, { more: true, msgIds }),
  ]) {
    for (const msgId of ends) write(dan, msgId);
    home.store.pushEdit(ann, { msgId: 'm0', envelope: {} });
    const most = await mostInATurn(erase);
    assert.ok(most <= AT_ONCE, `${most} in one turn`);
    assert.equal(home.heldBy(ann).length, 0);
    assert.equal(drainOne(home.store, 'edit', ann).length, 0);
    assert.ok(ends.every((msgId) => home.store.isPurged(ann, msgId, dan)));
  }
});
