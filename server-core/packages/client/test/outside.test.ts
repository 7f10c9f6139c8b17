import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bundlePath } from '../src/client/net/paths.ts';
import { feedRows, isAboutSomebody, readBundle, readDevices, readManifest } from '../src/client/outside.ts';
import { roomView } from '../src/client/rooms/room-view.ts';

const ALICE = 'alice:one.test';
const ROOM = '!r:one.test';
const KEYS = { pgpPublicKey: 'a', identityKey: 'b', signedPreKey: 'c', signedPreKeySignature: 'd' };

test('what has an odd name or a malformed member is refused as a whole', () => {
  const isRow = (more: object) => feedRows([{ seq: 1, envelope: { from: ALICE, ...more } }]).length === 1;
  const isDevice = (deviceId: unknown) => readDevices([{ deviceId, bundle: KEYS }]).length === 1;
  const isList = (...ids: unknown[]) => readManifest({ ts: 1, ids, sig: 's' }) !== null;
  const isRoom = (id: unknown) => roomView({ id }).id === id;
  const taken = [
    isRow({ roomId: null, fromDevice: 'phone|1' }),
    isRow({ roomId: ROOM, payload: { ct: 'x'.repeat(200_000) } }),
    isDevice('phone'),
    isList('laptop', 'phone'),
    isRoom(ROOM),
    readBundle(KEYS) !== null,
    isAboutSomebody({ roomId: '', peer: ALICE }),
    isAboutSomebody({ peer: 'one.test' }),
  ];
  assert.ok(taken.every(Boolean), `${taken}`);

  const refused = [
    ...[`${ALICE}|x`, '|revoked', ROOM, 'a:b:c', [ALICE], 'a,b:c', '\u202ea:b', 'a\u200b:b', 'a\ud83d:b'].map(
      (from) => isRow({ from }),
    ),
    // These names hold a Cyrillic letter, and a sign that nobody sees.
    ...['\u0430lice:one.test', 'alice\ufe0f:one.test'].map((from) => isRow({ from })),
    ...[`${ROOM}/s`, `${ROOM}~t`, ALICE, [ROOM]].map((roomId) => isRow({ roomId })),
    isRow({ fromDevice: ['x'] }),
    isRow({ handshake: {} }),
    ...['share', 'ek', 'want'].map((name) => isRow({ [name]: ['x'.repeat(200_000)] })),
    ...['laptop,phone', '', 5, ['laptop'], 'x'.repeat(1000)].map(isDevice),
    ...['laptop,phone', ['laptop', 'phone'], ''].map((id) => isList(id)),
    isList(...Array.from({ length: 5000 }, (_, n) => `d${n}`)),
    ...[[''], '', null].map((pgpPublicKey) => readBundle({ ...KEYS, pgpPublicKey }) !== null),
    readBundle({ ...KEYS, more: 'x'.repeat(30_000) }) !== null,
    isAboutSomebody({ roomId: `${ROOM}/s`, from: ALICE }),
    isAboutSomebody({ peer: `${ALICE}|x` }),
  ];
  assert.ok(!refused.some(Boolean), `${refused}`);
  assert.throws(() => roomView({ id: `${ROOM}/s` }));
  assert.throws(() => bundlePath(`${ALICE}|x`));
});
