/** Room keys on one device: what is kept, what is replaced, and whose keys are used to send. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';
import { bytesToHex, hexToBytes } from '@tarvesk/crypto/bytes';

const ROOM = '!r:x.org';
const KEY = 'ab'.repeat(32);
const OTHER = 'cd'.repeat(32);

async function person(name: string): Promise<TarveskClient> {
  const client = new TarveskClient({ name, userId: `${name}:x.org`, baseUrl: 'http://localhost:1' });
  await client.init();
  return client;
}

const identityKeyOf = ({ identity }: TarveskClient): string =>
  bytesToHex(identity?.identityKey.pub ?? new Uint8Array());

/** The client meets the others by their bundles. */
function introduce(client: TarveskClient, others: readonly TarveskClient[]): void {
  client.fetchBundle = async (userId) => {
    const bundle = others.find((other) => other.userId === userId)?.preKeys?.publicBundle;
    if (!bundle) throw new Error(`nobody knows ${userId}`);
    return bundle;
  };
}

test('only whole keys enter, and a held one stays, also in a state that was stored before', async () => {
  const client = await person('ann');
  const { keys } = client.rooms;
  for (const [epoch, key] of [
    ['1', 'zz'.repeat(32)],
    ['1', KEY.slice(1)],
    ['01', KEY],
    ['__proto__', KEY],
  ] as const) {
    assert.equal(keys.put(ROOM, epoch, key), false, `${epoch}: ${key}`);
  }
  assert.equal(keys.put(ROOM, '1', KEY), true);
  assert.equal(keys.put(ROOM, '1', OTHER), false);
  assert.equal(keys.put('__proto__', '1', KEY), true);
  assert.equal(Object.getOwnPropertyDescriptor(Object.prototype, '1'), undefined);

  const state = client.serializeState();
  state.channelKeys[ROOM] = { ...state.channelKeys[ROOM], 2: 'damaged' };
  const restored = TarveskClient.fromState(JSON.parse(JSON.stringify(state)));
  assert.deepEqual(restored.rooms.keys.of(ROOM), { 1: KEY });
  assert.equal(restored.rooms.keys.get('__proto__', 1), KEY);
});

test('a key that the homeserver has planted opens old texts, but nothing is sent under it', async () => {
  const [client, owner, stranger] = await Promise.all([person('ann'), person('owner'), person('stranger')]);
  introduce(client, [owner, stranger]);
  const room = {
    id: ROOM,
    type: 'group',
    gk: true,
    keyEpoch: 3,
    owner: owner.userId,
    members: [client.userId],
  };
  const take = async (granter: TarveskClient, key: string): Promise<boolean> => {
    const opened = await client.rooms.openWrap(granter._wrapKeyX1(identityKeyOf(client), hexToBytes(key)));
    return client.rooms.keys.put(ROOM, '3', opened.key, opened.by);
  };

  assert.equal(await take(stranger, OTHER), true);
  assert.equal(await client.rooms.sendingKey(room), null);
  assert.equal(client.rooms.keys.get(ROOM, 3), OTHER);
  // The owner's wrap comes later and counts, also after a restart.
  assert.equal(await take(owner, KEY), true);
  assert.equal(await client.rooms.sendingKey(room), KEY);
  assert.equal(await take(stranger, OTHER), false);
});

test('a key is wrapped only for an identity key that the user has signed', async () => {
  const [client, owner] = await Promise.all([person('ann'), person('owner')]);
  const bundle = owner.preKeys?.publicBundle;
  assert.ok(bundle);
  const planted = { ...bundle, identityKey: identityKeyOf(client) };
  await assert.rejects(client._wrapFor(owner.userId, hexToBytes(KEY), planted), /Подпись identity-ключа/);

  // Without any signature the key goes to the account's pinned OpenPGP key, which the homeserver cannot replace.
  const { identityKeySignature: _, ...unsigned } = planted;
  const wrapped = await client._wrapFor(owner.userId, hexToBytes(KEY), unsigned);
  assert.equal(bytesToHex(await owner._unwrapKey(wrapped)), KEY);
  await assert.rejects(owner._unwrapKey('{"x1":2}'), /неизвестный формат обёртки/);
});
