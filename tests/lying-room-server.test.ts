/** A homeserver that lies about a room to its own users: what they write must stay closed to it and to removed members. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { decryptBlob } from '@tarvesk/crypto';
import { bytesToHex, hexToBytes } from '@tarvesk/crypto/bytes';
import { eventually, type Json } from './homeserver-process.ts';
import { type Lie, lyingHomeserver } from './lying-homeserver.ts';
import { homeservers } from './two-homeservers.ts';

const PLANTED = 'ab'.repeat(32);

const opens = (key: string, { nonce, ct }: Json): boolean => {
  try {
    decryptBlob(hexToBytes(key), hexToBytes(String(nonce)), hexToBytes(String(ct)));
    return true;
  } catch {
    return false;
  }
};

const aboutRoom =
  (changes: Json): Lie =>
  (route, reply) =>
    route === 'rooms/get' ? { ...reply, ...changes } : reply;

test('no lie about a group opens what its members write', async (t) => {
  const { one } = await homeservers(t);
  const liar = await lyingHomeserver(t, `http://127.0.0.1:${one.port}`);
  const [owner, ann, bob] = await Promise.all(
    ['owner', 'ann', 'bob'].map((name) => one.device(`${name}:one.test`, 'phone')),
  );
  assert.ok(owner && ann && bob);
  const { id } = await owner.client.createGroup('Трое', { gk: true });
  for (const { userId } of [ann, bob]) await owner.client.invite(id, userId);
  await bob.client.ensureChannelKeys(id);
  await ann.client.ensureChannelKeys(id);
  await owner.client.kickMember(id, bob.userId);
  await ann.client.ensureChannelKeys(id);

  const stranger = await one.device('stranger:one.test', 'phone');
  const plantedFor = ({ client }: typeof ann) =>
    stranger.client.rooms.wrapToIdentity(
      bytesToHex(client.identity?.identityKey.pub ?? new Uint8Array()),
      hexToBytes(PLANTED),
    );
  const known = [PLANTED, ...Object.values(bob.client.rooms.keys.of(id))];
  for (const person of [owner, ann]) {
    const held = { ...person.client.rooms.keys.of(id) };
    person.client.baseUrl = liar.baseUrl;
    for (const [name, lie] of [
      ['the key was never changed', aboutRoom({ keyEpoch: 1 })],
      ['a public channel', aboutRoom({ type: 'channel', gk: false, privacy: 'public' })],
      [
        'an epoch whose key is the server’s',
        (route, reply) => {
          if (route === 'rooms/get') return { ...reply, keyEpoch: 9 };
          if (route === 'rooms/channel/keys') return { keys: { 9: plantedFor(person) } };
          return route === 'rooms/channel/secret' ? { secrets: { 9: PLANTED } } : reply;
        },
      ],
      [
        'a new epoch that is an old one',
        (route, reply) => {
          if (route === 'rooms/get') return { ...reply, keyStale: true };
          return route === 'rooms/channel/rotate' ? { ok: true, epoch: 1 } : reply;
        },
      ],
    ] satisfies [string, Lie][]) {
      liar.requests.length = 0;
      liar.lie = lie;
      await person.client.sendToRoom(id, 'тайна').catch(() => {});
      for (const { route, body } of liar.requests) {
        if (route === 'rooms/channel/post') {
          const isOpen = known.some((key) => opens(key, JSON.parse(body)));
          assert.equal(isOpen, false, `${person.userId}: ${name}`);
        }
        for (const key of Object.values(held))
          assert.ok(!body.includes(key), `${name}: ${route} tells a key`);
      }
      assert.partialDeepStrictEqual(person.client.rooms.keys.of(id), held, `${name}: a key was lost`);
    }
    liar.lie = (_route, reply) => reply;
    await eventually(
      () => person.client.sendToRoom(id, 'снова честно').catch(() => null),
      (sent) => sent?.gk,
    );
  }
});

test('nobody writes under the key that a member took along, also when it cannot be changed now', async (t) => {
  const { one } = await homeservers(t);
  const liar = await lyingHomeserver(t, `http://127.0.0.1:${one.port}`);
  const [owner, bob] = await Promise.all([
    one.device('owner:one.test', 'phone'),
    one.device('bob:one.test', 'phone'),
  ]);
  const { id } = await owner.client.createGroup('Двое', { gk: true });
  await owner.client.invite(id, bob.userId);
  await bob.client.leave(id);
  owner.client.baseUrl = liar.baseUrl;
  liar.lie = (route, reply) => {
    if (route === 'rooms/get') return { ...reply, keyStale: true };
    return route === 'rooms/channel/rotate' ? { ok: false } : reply;
  };
  await assert.rejects(owner.client.sendToRoom(id, 'тайна'), /не назвал эпоху/);
  assert.ok(!liar.requests.some(({ route }) => route === 'rooms/channel/post'));
});

test('a channel whose key could not be changed after a ban gets a new one before the next post', async (t) => {
  const { one } = await homeservers(t);
  const liar = await lyingHomeserver(t, `http://127.0.0.1:${one.port}`);
  const [owner, bob] = await Promise.all([
    one.device('owner:one.test', 'phone'),
    one.device('bob:one.test', 'phone'),
  ]);
  const { id } = await owner.client.createChannel('Новости');
  await owner.client.invite(id, bob.userId);
  owner.client.baseUrl = liar.baseUrl;
  liar.lie = (route, reply) => (route === 'rooms/channel/rotate' ? {} : reply);
  await owner.client.banMember(id, bob.userId);
  await assert.rejects(owner.client.postChannel(id, 'тайна'));
  assert.ok(!liar.requests.some(({ route }) => route === 'rooms/channel/post'));

  liar.lie = (_route, reply) => reply;
  await owner.client.postChannel(id, 'без Боба');
  const post = liar.requests.find(({ route }) => route === 'rooms/channel/post');
  assert.ok(Number(JSON.parse(post?.body ?? '{}').epoch) > 1);
});
