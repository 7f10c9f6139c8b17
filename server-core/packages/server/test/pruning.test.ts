import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createServer } from '@tarvesk/server';

const DAY = 86_400_000;
const [ANN, BOB, EVE, KIM] = ['ann:here', 'bob:here', 'eve:here', 'kim:here'];

test('a start removes the messages of chats with auto-delete that are past their time, and old records', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'pruning-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  let now = Date.now();
  const start = async (historyRetention: string) => {
    const storePath = join(folder, 'store.db');
    const server = await createServer({
      domain: 'here',
      ports: [],
      storePath,
      historyRetention,
      now: () => now,
      log: () => {},
    });
    const stop = async () => {
      server.closeAll();
      await server.closed;
    };
    t.after(stop);
    await server.pruneAll();
    return { store: server.store, storage: server.storage, stop };
  };

  const first = await start('forever');
  for (const [peer, ttl] of [
    [BOB, '1d'],
    [EVE, '1y'],
    [KIM, 'forever'],
  ] as const) {
    first.store.setDmRetention(ANN, peer, { ttl, owner: ANN });
    first.store.appendHistory(ANN, { envelope: { to: ANN, from: peer, msgId: `from ${peer}` } });
    first.store.appendHistory(ANN, { envelope: { to: ANN, from: ANN, sp: peer, msgId: `to ${peer}` } });
  }
  first.store.appendHistory(ANN, { roomId: '!r:x', envelope: { to: ANN, from: BOB, msgId: 'room' } });
  first.store.setDmRetention(ANN, 'abe:away', { ttl: '1d', owner: ANN });
  first.storage.putRaw('over', Buffer.from('x'), { dm: ['abe:away', ANN] });
  first.storage.putRaw('kept', Buffer.from('x'), { dm: [EVE, ANN] });
  first.store.fedPendingPut('id', '/p', 'hash');
  await first.stop();
  const held = (store: typeof first.store) => store.historySince(ANN).map(({ msgId }) => msgId);

  now += 3 * DAY;
  const second = await start('forever');
  const others = [`from ${EVE}`, `to ${EVE}`, `from ${KIM}`, `to ${KIM}`, 'room'];
  assert.deepEqual(held(second.store), others);
  assert.equal(second.store.isPurged(ANN, `from ${BOB}`), true);
  assert.equal(second.store.fedPendingGet('id'), null);
  assert.deepEqual(
    ['over', 'kept'].map((id) => second.storage.has(id)),
    [false, true],
  );
  await second.stop();

  const third = await start('1d');
  assert.deepEqual(held(third.store), others.slice(2), 'the maximum shortens periods, and sets none');
});
