/** People of two homeservers in one room: what they do reaches the room's home, and what changed reaches them all. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { eventually, homeserverProcess, type Json, type User } from './homeserver-process.ts';
import { freePorts } from './ports.ts';

const sealed = { epoch: 1, ct: 'c0ffee', nonce: '00' };

/** The frames that one of the user's devices hears. */
async function listen(user: User): Promise<Json[]> {
  const heard: Json[] = [];
  const socket = user.connect({ device: 'phone' });
  socket.onmessage = ({ data }) => heard.push(JSON.parse(String(data)) as Json);
  await new Promise((resolve) => {
    socket.onopen = resolve;
  });
  return heard;
}

const hears = (frames: readonly Json[], type: string) =>
  eventually(
    async () => frames.find((frame) => frame.type === type),
    (frame) => frame !== undefined,
  );

test('a room is joined, run and talked in from another homeserver', async (t) => {
  const domains = ['home.test', 'away.test'];
  const ports = await freePorts(domains.length);
  const resolver = Object.fromEntries(domains.map((domain, n) => [domain, `http://127.0.0.1:${ports[n]}`]));
  const servers = domains.map((domain) =>
    homeserverProcess(t, domain, { TARVESK_RESOLVER: JSON.stringify(resolver) }),
  );
  const [home, away] = servers;
  assert.ok(home && away);
  await Promise.all(servers.map((server, n) => server.start(Number(ports[n]))));
  const [owner, ann, bob] = [
    await home.register('owner'),
    await home.register('ann'),
    await away.register('bob'),
  ];
  const created = await owner.call('rooms/create', { type: 'group', name: 'Друзья', gk: true });
  const roomId = String(created.id);
  const heard = await listen(bob);

  const { link } = await owner.call(`rooms/share?roomId=${encodeURIComponent(roomId)}`);
  const [token] = /~[0-9a-f]{24}/.exec(String(link)) ?? [];
  await assert.rejects(bob.call('rooms/join', { roomId }), /403 .*invite-only/);
  await bob.call('rooms/join', { roomId: `${roomId}${token}` });
  await bob.call('rooms/invite', { roomId, userId: ann.userId });
  assert.equal((await ann.inbox()).invites?.length, 1);
  await assert.rejects(bob.call('rooms/role', { roomId, userId: ann.userId, role: 'admin' }), /403/);
  await owner.call('rooms/role', { roomId, userId: bob.userId, role: 'admin' });
  await hears(heard, 'role');

  await owner.call('rooms/channel/post', { roomId, msgId: 'p1', ...sealed });
  await hears(heard, 'channel-post');
  await bob.call('rooms/settings', { roomId, settings: { comments: true, sectionsOn: true } });
  const comment = { roomId, thread: 'p1', msgId: 'c1', ...sealed };
  assert.equal((await bob.call('rooms/comments/post', comment)).count, 1);
  assert.equal((await bob.call('rooms/comments/post', comment)).dup, true);
  assert.equal(
    ((await bob.call(`rooms/comments?thread=p1&roomId=${encodeURIComponent(roomId)}`)).items as []).length,
    1,
  );
  await ann.call('rooms/channel/react', { roomId, msgId: 'p1', emoji: '👍' });
  assert.deepEqual((await hears(heard, 'channel-reaction'))?.counts, { '👍': 1 });

  const section = { op: 'sec-create', roomId, meta: { ct: 'name', nonce: '' }, rule: { minRole: 'admin' } };
  const { id } = await bob.call('rooms/sec', section);
  assert.equal((await bob.call('rooms/sec', { op: 'sec-rotate', roomId, id, expect: 1 })).epoch, 2);
  await assert.rejects(ann.call('rooms/sec', { op: 'sec-keys', roomId, id }), /403 .*sec-denied/);

  await owner.call('rooms/kick', { roomId, userId: bob.userId });
  await hears(heard, 'kicked');
  await assert.rejects(bob.call('rooms/channel/react', { roomId, msgId: 'p1', emoji: '👍' }), /403/);
  await home.kill();
  await assert.rejects(bob.call('rooms/leave', { roomId }), /502 .*Домашний сервер комнаты недоступен/);
});
