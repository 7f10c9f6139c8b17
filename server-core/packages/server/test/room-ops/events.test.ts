import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRoomEvents } from '../../src/room-ops/events.ts';
import { makeRoom } from '../../src/rooms/index.ts';
import { createRules } from '../../src/rules.ts';
import { until } from '../federation/homeserver.ts';

const DOMAIN = 'home.test';

test('the view of a large room goes out in steps, the newest to everybody, and to nobody who has left', async () => {
  const told = new Map<string, unknown[]>();
  const events = createRoomEvents({
    store: { getChannelPost: () => null },
    rules: createRules({ domain: DOMAIN, admins: [], trustedProxies: [] }, [], { getAccount: () => null }),
    live: {
      openAmong: (users) => new Set(users),
      notifyEvent(userId, frame) {
        assert.ok(frame.type === 'room-settings');
        told.set(userId, [...(told.get(userId) ?? []), (frame.room as { name: string }).name]);
      },
    },
    federation: { federationPost: async () => ({ ok: true }) },
  });
  const members = Array.from({ length: 1000 }, (_, n) => `u${n}:${DOMAIN}`);
  const [owner = ''] = members;
  const room = makeRoom({ type: 'group', creator: owner, domain: DOMAIN, gk: true, now: 1 });
  events.broadcastRoomSettings({ ...room, name: 'first', members });
  assert.ok(told.size < 100, `${told.size} views in one turn`);
  const left = members.slice(0, -1);
  for (const name of ['second', 'third']) events.broadcastRoomSettings({ ...room, name, members: left });
  await until(() => left.every((userId) => told.get(userId)?.at(-1) === 'third'));
  assert.deepEqual([told.size, told.get(owner)], [left.length, ['first', 'third']]);
});
