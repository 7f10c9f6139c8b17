import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { people } from './two-homeservers.ts';

test('lost live', { timeout: 200000 }, async (t) => {
  const { one, owner, bob } = await people(t);
  const room = await owner.client.createGroup('g', { gk: true });
  await owner.client.invite(room.id, bob.userId);
  for (let i = 0; i < 2; i++)
    await owner.client.sendRoomWithId(room.id, `a${i}`, `a ${i}`, null, { sec: '' });
  await pause(8000);
  console.log(bob.texts());
  for (let round = 0; round < 5; round++) {
    const all = Array.from({ length: 5 }, (_, n) =>
      owner.client.sendRoomWithId(room.id, `b${round}${n}`, `b ${round} ${n}`, null, { sec: '' }).then(
        () => `b ${round} ${n}`,
        () => '',
      ),
    );
    await Promise.race(all);
    await one.kill();
    const sent = (await Promise.all(all)).filter(Boolean);
    await one.restart();
    await pause(15000);
    console.log(
      round,
      sent,
      sent.filter((x) => !bob.texts().includes(x)),
    );
  }
});
