import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startRoom } from './fixture.ts';

const BOB = 'bob:home.test';
const CID = 'cid:far.test';

test('two members who see a stale key at once end up with one new epoch', async (t) => {
  const { ann, members, change, stored } = await startRoom(t, [BOB, CID], { type: 'group' });
  const [bob, cid] = members;
  assert.equal(await bob.run('channel-rotate', { expect: 1 }), '403 Ротация ключа — владелец или админ');
  change({ keyStale: true });
  const answers = await Promise.all([bob, cid].map((member) => member.run('channel-rotate', { expect: 1 })));
  assert.deepEqual(answers.map(({ already = false }) => already).sort(), [false, true]);
  assert.deepEqual(
    answers.map(({ epoch }) => epoch),
    [2, 2],
  );
  assert.deepEqual([stored().keyEpoch, stored().keyStale], [2, false]);

  const grants = [BOB, CID, 'eve:far.test'].map((userId) => ({ userId, epoch: 2, wrapped: `for ${userId}` }));
  assert.equal((await bob.run('channel-grant', { grants: [...grants, null, { userId: CID }] })).stored, 2);
  assert.deepEqual(await cid.run('channel-keys'), { keys: { 2: `for ${CID}` } });
  assert.deepEqual(await cid.run('gk-missing'), { epoch: 2, total: 3, missing: [ann.userId] });
  assert.equal((await ann.run('channel-grant', { grants: Array(1500).fill(grants[0]) })).stored, 1000);
  const madeUp = [0, 3, 1.5, '2x', null].map((epoch) => ({ userId: CID, epoch, wrapped: 'w' }));
  assert.equal((await ann.run('channel-grant', { grants: madeUp })).stored, 0);
});

test('the server holds the key of a public channel only, and a group takes a shared key once', async (t) => {
  const { ann, members, change } = await startRoom(t, [BOB], { type: 'channel', privacy: 'public' });
  const [bob] = members;
  const secrets = { 1: 'ab'.repeat(32), 2: '' };
  assert.match(await bob.run('channel-set-secret', { secrets }), /^403/);
  assert.equal((await ann.run('channel-set-secret', { secrets })).stored, true);
  assert.deepEqual(await bob.run('channel-secret'), { secrets: { 1: secrets[1] } });
  await ann.run('settings', { settings: { privacy: 'private' }, secrets });
  assert.deepEqual(await bob.run('channel-secret'), { secrets: {} });
  assert.equal((await ann.run('channel-set-secret', { secrets })).reason, 'private');

  // Who opens it gives them along, also after a thousand bans: newcomers read everything at once.
  change({ keyEpoch: 1001 });
  const all = Object.fromEntries(Array.from({ length: 1001 }, (_, n) => [n + 1, secrets[1]]));
  await ann.run('settings', { settings: { privacy: 'public' }, secrets: { ...all, 1002: secrets[1] } });
  assert.deepEqual(await bob.run('channel-secret'), { secrets: all });
  assert.equal(await ann.run('gk-convert'), '400 Только для групп');

  change({ type: 'group', gk: false, keyEpoch: 0 });
  assert.match(await bob.run('gk-convert'), /^403/);
  const { epoch, room } = await ann.run('gk-convert');
  assert.deepEqual([epoch, room.gk, room.maxMembers], [1, true, undefined]);
  assert.equal((await ann.run('gk-convert')).already, true);
});

test('whoever gets a key hears of it, and no longer counts as lacking it, also in a channel', async (t) => {
  for (const type of ['group', 'channel'] as const) {
    const { ann, members } = await startRoom(t, [BOB], { type });
    await ann.run('channel-grant', { grants: [{ userId: BOB, epoch: 1, wrapped: 'w' }] });
    assert.deepEqual([members[0].heard(), ann.heard()], [['channel-keys-granted'], []]);
    assert.deepEqual((await ann.run('gk-missing')).missing, [ann.userId]);
  }
});

test('a participant with new account keys has the key changed, by anybody and once for several', async (t) => {
  const place = { parentId: null, meta: { ct: 'c0', nonce: 'n', epoch: 1 }, createdAt: 1 };
  const closed = { ...place, id: 's1', rule: { minRole: 'admin' as const, allow: [BOB] }, keyEpoch: 1 };
  const sections = [closed, { ...closed, id: 's2', rule: { minRole: 'admin' as const, allow: [] } }];
  const room = { type: 'group' as const, sectionsOn: true, sections };
  const { ann, members, clock, stored } = await startRoom(t, [BOB, CID], room);
  const [bob, cid] = members;
  const staleParts = () => {
    const { keyStale, sections = [] } = stored();
    return [keyStale, ...sections.map((section) => section.keyStale)].map(Boolean);
  };
  const grants = [ann.userId, CID].map((userId) => ({ userId, epoch: 1, wrapped: 'w' }));
  await ann.run('channel-grant', { grants });
  await bob.run('request-keys');
  // Of the section nobody has the key: whoever made it has ended before he gave it to others.
  assert.deepEqual(staleParts(), [false, true, false]);
  await bob.run('request-keys', { renewed: true });
  assert.deepEqual(staleParts(), [true, true, false]);
  assert.deepEqual(await cid.run('channel-rotate', { expect: 1 }), { ok: true, epoch: 2, renewed: true });
  await cid.run('channel-grant', { grants: grants.map((grant) => ({ ...grant, epoch: 2 })) });
  await cid.run('request-keys', { renewed: true });
  assert.equal(staleParts()[0], false);
  clock.now += 10 * 60_000;
  await cid.run('request-keys', { renewed: true });
  assert.equal(staleParts()[0], true);
});
