import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { bytesToHex, hexToBytes } from '@tarvesk/crypto/bytes';
import { ed25519Pair, ed25519Public, ed25519Verify } from '@tarvesk/crypto/primitives';
import { fedHash, openRequest } from '@tarvesk/network';
import { createActingDomain } from '../../src/federation/binding.ts';
import { createSigning } from '../../src/federation/signing.ts';

const sha256 = (text: string): string => createHash('sha256').update(text).digest('hex');

for (const [name, body, canonical] of [
  ['names sort by code units, indices first', { a: 1, 10: 2, B: 3, 9: 4 }, '{"9":4,"10":2,"B":3,"a":1}'],
  [
    'nothing but a true index counts as one',
    { '01': 1, 4294967295: 2, 2: 3 },
    '{"2":3,"01":1,"4294967295":2}',
  ],
  ['absent members are left out, at every depth', { x: { y: undefined, z: [null] } }, '{"x":{"z":[null]}}'],
  [
    'numbers and texts as JSON writes them',
    { n: [1e21, 1e-7, -0], s: '\u0001ж\ud800' },
    '{"n":[1e+21,1e-7,0],"s":"\\u0001ж\\ud800"}',
  ],
  [
    'an ordinary member named __proto__',
    JSON.parse('{"b":1,"__proto__":{"c":2}}'),
    '{"__proto__":{"c":2},"b":1}',
  ],
] as const) {
  test(`the body's hash: ${name}`, () => assert.equal(fedHash(body), sha256(canonical)));
}

const RULES = {
  domain: 'One.test',
  domainOf: (userId: unknown) => String(userId ?? '').split(':')[1],
  isOurDomain: (domain: unknown) => ['one.test', 'two.test'].includes(String(domain ?? '').toLowerCase()),
};
const actingDomain = createActingDomain(RULES);

test('a signature is made over the seven fields, with the key that the server publishes', () => {
  const { privateKey, publicKey } = ed25519Pair();
  const { signFed, signFedHeader } = createSigning({
    actingDomain,
    identity: { edPriv: privateKey },
    now: () => 1234,
  });
  assert.deepEqual(ed25519Public(privateKey), publicKey);

  const signed = signFed('Peer.test', '/p', { b: 1, _fsig: 'an earlier one' });
  const { o, ts, n, s } = signed._fsig as Record<string, string>;
  assert.deepEqual(Object.keys(signed), ['b', '_fsig']);
  assert.match(String(n), /^[0-9a-f]{16}$/);
  const text = `tarvesk-fed-v1|one.test|peer.test|/p|1234|${n}|${sha256('{"b":1}')}`;
  assert.deepEqual([o, ts], ['one.test', 1234]);
  assert.ok(ed25519Verify(publicKey, Buffer.from(text), hexToBytes(String(s))));

  const beside = signFedHeader('peer.test', '/m?id=1');
  const [origin, at, nonce, signature = ''] = beside.split(';');
  const message = Buffer.from(`tarvesk-fed-v1|${origin}|peer.test|/m?id=1|${at}|${nonce}|-`);
  assert.ok(ed25519Verify(publicKey, message, hexToBytes(signature)));
  const receiver = { audiences: ['other.test', 'peer.test'], windowMs: 1, now: 1234 };
  for (const [claim, request] of [
    [signed._fsig, { path: '/p', body: { b: 1 } }],
    [beside, { path: '/m?id=1' }],
  ] as const) {
    const isBy = (path: string = request.path, audiences = receiver.audiences) => {
      const opened = openRequest(claim, { ...request, path }, { ...receiver, audiences });
      return typeof opened === 'object' && opened.isBy(bytesToHex(publicKey));
    };
    assert.deepEqual([isBy(), isBy('/q'), isBy(request.path, ['other.test'])], [true, false, false]);
  }
});

for (const [name, body, as, domain] of [
  ['its primary domain when nobody acts', { userIds: [] }, undefined, 'one.test'],
  ['the domain of the user who writes', { from: 'a:two.test', to: 'b:peer.test' }, undefined, 'two.test'],
  ['the domain of the user named apart', { to: 'b:peer.test', msgId: 'm' }, 'a:two.test', 'two.test'],
  [
    'the home of the room whose member writes',
    { from: 'x:far.test', roomId: '!r:two.test' },
    undefined,
    'two.test',
  ],
  [
    'the home of the room where something happened',
    { to: 'x:far.test', ev: { roomId: '!r:two.test' } },
    undefined,
    'two.test',
  ],
] as const) {
  test(`a server signs as ${name}`, () => assert.equal(actingDomain(body, as), domain));
}
