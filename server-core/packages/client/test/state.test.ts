import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ClientState, TarveskClient } from '@tarvesk/client/inside';
import { createDeviceIdentity, publishPreKeys, startSession } from '@tarvesk/crypto';

const client = new TarveskClient({
  name: 'Анна',
  userId: 'anna:x.org',
  baseUrl: 'https://x.org:8443',
  deviceId: 'd1',
});
await client.init();
const { identity, preKeys } = client;
assert.ok(identity && preKeys);
client.deviceIdentity = createDeviceIdentity(identity);
client.devicePreKeys = await publishPreKeys(client.deviceIdentity, 2);
const { ratchet, handshake } = await startSession(identity, preKeys.publicBundle);
client.sessions.set('bob:y.org|b1', ratchet);
client.pendingHandshake.set('bob:y.org|b1', handshake);
client.token = 'ab'.repeat(32);
client.delivery.position.advance(700);
client.delivery.position.confirm({ seq: 600, q: {} });

const clone = (changes: object = {}): ClientState =>
  JSON.parse(JSON.stringify({ ...client.serializeState(), ...changes }));

test('a saved state comes back whole', () => {
  assert.equal(preKeys.privateState.oneTimePreKeys.length, 20);
  const saved = clone({ cursor: 600 });
  assert.equal(Object.keys(saved).length, 43);
  const restored = TarveskClient.fromState(saved);
  assert.deepEqual(JSON.parse(JSON.stringify(restored.serializeState())), saved);
  assert.deepEqual(restored.deviceIdentity?.identityKey.priv, client.deviceIdentity?.identityKey.priv);
  assert.doesNotThrow(() => restored.sessions.get('bob:y.org|b1')?.encrypt('привет'));
});

test('what the host has not stored is read again after a crash', () => {
  assert.equal(clone().cursor, 700);
  client.persistHook = async () => {};
  assert.equal(clone().cursor, 600);
  client.persistHook = null;
  assert.equal(TarveskClient.fromState(clone()).cursor, 600);
});

test('a new device that is closed in its first moments doesn’t read the whole past of the account', async () => {
  const tablet = new TarveskClient({ name: 'Анна', userId: 'anna:x.org', baseUrl: '', deviceId: 'd2' });
  await tablet.init();
  tablet.persistHook = () => {};
  const opened = () => TarveskClient.fromState(structuredClone(tablet.serializeState()));
  tablet.delivery.position.signIn('known');
  tablet.delivery.position.startAt(700);
  // Hosts also store it whenever the user writes.
  assert.equal(opened().delivery.position.isFreshLogin, true);
  tablet.delivery.position.confirm({ seq: 700, q: {} });
  assert.deepEqual([opened().cursor, opened().delivery.position.isFreshLogin], [700, false]);
});

for (const [name, changes, expected] of [
  ['without ackSeq', { ackSeq: null, cursor: 500 }, { ackSeq: 500, cursor: 500 }],
  ['without positions', { ackSeq: undefined, cursor: undefined }, { ackSeq: 0, cursor: 0 }],
  [
    'with a chosen node',
    { serverChoice: 'fi.x.org', baseUrl: 'https://fi.x.org', homeBase: 'https://x.org:8443/' },
    { baseUrl: 'https://fi.x.org:8443' },
  ],
  ['with an author key without certificate', { authorKey: { priv: '00' } }, { _ak: null }],
  ['with a damaged policy', { privacy: 'x', gkRooms: {} }, { privacy: null, _gkRooms: new Set() }],
  ['with odd seen keys', { seen: ['a|b|c', 7, 'a|b|c'] }, { seen: new Set(['a|b|c']) }],
] as const) {
  test(`an older state ${name} loads`, () => {
    const restored = TarveskClient.fromState(clone(changes));
    const fields = Object.keys(expected).map((field) => [field, Reflect.get(restored, field)]);
    assert.deepEqual(Object.fromEntries(fields), expected);
  });
}

test('a state with a damaged key fails as a whole', () => {
  const identityKey = { priv: 'zz', pub: '00' };
  assert.throws(() => TarveskClient.fromState(clone({ identityKey })));
  assert.throws(() => TarveskClient.fromState(clone({ pgp: undefined })));
});

test('a new login takes over what an older state knows, but not what it knows better', async () => {
  const fresh = new TarveskClient({ name: 'Анна', userId: 'anna:x.org', baseUrl: 'https://x.org:443' });
  await fresh.init();
  fresh._post = async () => ({});
  for (const [user, root] of [
    ['bob:y.org', 'new'],
    ['carol:y.org', 'another'],
  ] as const)
    fresh.devices.meet(user, root);
  const pins = { 'bob:y.org': 'old', 'carol:y.org': 'compared', 'eve:y.org': 'e' };
  const verified = { 'carol:y.org': 'compared' };
  const old = clone({ pins, verified, qack: { edit: 4 }, seen: ['m|d|'] });

  assert.equal(fresh.adoptSessionsFrom({ ...old, userId: 'eve:x.org' }), false);
  assert.equal(fresh.sessions.size, 0);
  assert.equal(fresh.adoptSessionsFrom(old), true);
  assert.deepEqual(fresh.serializeState().pins, { ...pins, 'bob:y.org': 'new' });
  assert.deepEqual([fresh.cursor, fresh.ackSeq, fresh.qack.edit], [600, 600, 4]);
  assert.equal(fresh.deviceId, 'd1');
  assert.equal(fresh.deviceIdentity?.pgp, fresh.identity?.pgp);
  assert.equal(fresh.envelopes.isSeen({ msgId: 'm', from: 'bob:y.org', fromDevice: 'd' }), true);
});

test('an envelope is seen at once, but durably only after the host has stored it', async () => {
  const c = new TarveskClient({ name: 'a', userId: 'a:x.org', baseUrl: 'https://x.org:443' });
  const envelope = { msgId: 'm0', from: 'bob:y.org', fromDevice: 'b1' };
  c.envelopes.markSeen(envelope);
  c.envelopes.markSeen({ from: 'bob:y.org' });
  assert.equal(c.envelopes.isSeen(envelope), true);
  assert.equal(
    c.envelopes.isSeen({ ...envelope, fromDevice: 'b2', toDevice: 'a1' }),
    true,
    'renamed devices',
  );
  assert.equal(
    c.envelopes.isSeen({ ...envelope, from: 'eve:y.org' }),
    false,
    'nobody can use up the id of another',
  );
  assert.equal(c.envelopes.isSeen({ from: 'bob:y.org' }), false);
  assert.equal(c.seen.size, 0);

  await c.commit({ force: true });
  assert.equal(c.seen.size, 1);
  for (let i = 0; i < TarveskClient.SEEN_MAX; i++) c.envelopes.markSeen({ msgId: `k${i}` });
  await c.commit({ force: true });
  c.envelopes.markSeen({ msgId: 'next' });
  assert.equal(c.seen.size, TarveskClient.SEEN_MAX);
  assert.equal(c.envelopes.isSeen(envelope), false);
});
