/*
 * Checks that room news goes out in small steps, by turns among those who cause it, and that
 * readers end up with the latest state. The live and far sides are stubs that count or note what
 * reaches them. A call returns after a first step at most, so the tests read the count at once and
 * then wait with `until` or `caughtUp`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRoomEvents } from '../../src/room-ops/events.ts';
import { createHereEvents } from '../../src/room-ops/here-events.ts';
import { makeRoom } from '../../src/rooms/index.ts';
import { createRules } from '../../src/rules.ts';
import { until } from '../federation/homeserver.ts';

const DOMAIN = 'home.test';

test('the view of a large room goes out in steps, the newest to everybody, and to nobody who has left', async () => {
  const told = new Map<string, unknown[]>();
  const events = createRoomEvents({
    rules: createRules({ domain: DOMAIN, admins: [], trustedProxies: [] }, [], { getAccount: () => null }),
    live: {
      // Everybody counts as connected, so all 1000 members are to be told on this server.
      openAmong: (users) => new Set(users),
      notifyEvent(userId, frame) {
        assert.ok(frame.type === 'room-settings');
        told.set(userId, [...(told.get(userId) ?? []), (frame.room as { name: string }).name]);
      },
    },
    federation: { federationPost: async () => ({ ok: true }), federationTell: async () => true },
  });
  const members = Array.from({ length: 1000 }, (_, n) => `u${n}:${DOMAIN}`);
  const [owner = ''] = members;
  const room = makeRoom({ type: 'group', creator: owner, domain: DOMAIN, gk: true, now: 1 });
  events.broadcastRoomSettings({ ...room, name: 'first', members });
  assert.ok(told.size < 100, `${told.size} views in one turn`);
  const left = members.slice(0, -1);
  for (const name of ['second', 'third']) events.broadcastRoomSettings({ ...room, name, members: left });
  await until(() => left.every((userId) => told.get(userId)?.at(-1) === 'third'));
  // The owner was among the first told and skips `second`, which `third` replaced while it waited.
  // u999 left before his step came and heard nothing, so 999 were told.
  assert.deepEqual([told.size, told.get(owner)], [left.length, ['first', 'third']]);
});

test('news from hundreds of rooms of one user keep nobody else waiting', async () => {
  const told: string[] = [];
  const { notifyUser } = createRoomEvents({
    rules: createRules({ domain: DOMAIN, admins: [], trustedProxies: [] }, [], { getAccount: () => null }),
    live: { openAmong: () => new Set(), notifyEvent() {} },
    federation: {
      federationPost: async () => ({ ok: true }),
      async federationTell(domain) {
        for (const end = performance.now() + 1; performance.now() < end; );
        told.push(domain);
        return true;
      },
    },
  });
  const tell = (owner: string, id: string, domain: string) =>
    notifyUser({ id, owner }, `u:${domain}`, { type: 'channel-keys-granted', roomId: id });
  // Each of eve's 300 rooms has a far server of its own, and each send blocks for 1 ms. Turns go
  // by owner, so ann's single event, handed over last, still comes within the first 100.
  for (let n = 0; n < 300; n++) tell(`eve:${DOMAIN}`, `!${n}:${DOMAIN}`, `s${n}.test`);
  tell(`ann:${DOMAIN}`, `!ann:${DOMAIN}`, 'far.test');
  await until(() => told.length === 301);
  assert.ok(told.indexOf('far.test') < 100, `${told.indexOf('far.test')} came first`);
});

test('whoever changes a large room faster than its readers hear of it waits, in turns with its other writers', async () => {
  let told = 0;
  const readers = new Set(Array.from({ length: 500 }, (_, n) => `u${n}`));
  const { tellHere, caughtUp } = createHereEvents({
    openAmong: () => new Set(readers),
    notifyEvent: () => void told++,
  });
  // Without `stateOf` no event replaces another: 30 events for 500 readers are 15,000 notices.
  const event = {
    event: { type: 'pong' } as never,
    payer: ['eve'],
    stateOf: undefined,
    except: '',
  };
  for (let n = 0; n < 30; n++) tellHere('room', readers, event);
  assert.ok(told <= 50, `${told} in one turn`);
  const written: string[] = [];
  const write = (userId: string) => caughtUp('room', userId).then(() => written.push(userId));
  await Promise.all([...['eve', 'eve', 'eve', 'ann'].map(write), caughtUp('other room', 'eve')]);
  // Eve asked three times before ann, who is let in second all the same. By the time the fourth
  // writer is let in, at least four events' worth of notices, 2000, have gone out.
  assert.deepEqual(written, ['eve', 'ann', 'eve', 'eve']);
  assert.ok(told >= 4 * 500, `${told} when the last was let in`);
});
