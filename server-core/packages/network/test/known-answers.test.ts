/** Answers computed with an independent program, since other programs hold the other end. */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { ed25519Public } from '@tarvesk/crypto/primitives';
import {
  directoryMailbox,
  type GroupRecord,
  mailboxOf,
  makeBootstrapBundle,
  makeGroupRecord,
  makeRecord,
  makeServerRecord,
  msgIdOf,
  padTo,
  placement,
  powSolve,
  powSolveInTurns,
  powVerify,
  signAck,
  signNodeClaim,
  unpad,
  verifyAck,
  verifyBootstrapBundle,
  verifyGroupRecord,
  verifyRecord,
  verifyServerRecord,
} from '../src/index.ts';

/**
 * The key is fixed, not random, because Ed25519 gives the same signature for the same key and
 * message. Only so can the expected signatures below be written down.
 */
const priv = new Uint8Array(32).fill(7);
const pub = bytesToHex(ed25519Public(priv));
const msgId = 'ab'.repeat(32);
const server = { edPriv: priv, edPubHex: pub, xPubHex: 'cd'.repeat(32) };

test('blob ids and mailboxes', () => {
  assert.equal(msgIdOf(new Uint8Array()), 'af1349b9f5f9a1a6a0404dea36dcc9499bcb25c9adc112b7cc9a93cae41f3262');
  assert.equal(mailboxOf('07'.repeat(32), 20_000), '588530ccf804fab19ae8de9403d56d64');
  assert.equal(directoryMailbox(20_000), '6413878ae772695704f0b0a01d3c40fe');
});

test('proof of work: the first nonce in order, and only as it was written', async () => {
  // The nonce comes back as text. Both searches must find the same one, so the search that takes
  // turns may not skip ahead or try nonces out of order.
  assert.equal(powSolve(msgId, 11), '166');
  assert.equal(await powSolveInTurns(msgId, 11), '166');
  assert.ok(powVerify(msgId, 166, 11));
  // The spelling counts, not the value: 166 passes as a number, but "0166" is refused although it
  // means the same. Without any nonce, difficulty 1 fails and difficulty 0 passes.
  assert.ok(!powVerify(msgId, '0166', 11));
  assert.ok(!powVerify(msgId, undefined, 1));
  assert.ok(powVerify(msgId, undefined, 0));
  // Giving up throws in one search and rejects the promise in the other. `failure` replaces the
  // default message.
  assert.throws(() => powSolve(msgId, 40, { limit: 10 }), { message: 'pow: не найден nonce за 10 попыток' });
  await assert.rejects(powSolveInTurns(msgId, 40, { limit: 10, failure: 'pow-timeout' }), /pow-timeout/);
});

test('placement by score, one node of each group first', () => {
  const nodes = ['e', 'd', 'c', 'b', 'a'].map((relayId) => ({ relayId }));
  // The nodes go in as e, d, c, b, a, so the result shows an order by score and not by input.
  assert.deepEqual(placement(msgId, nodes, 5), ['a', 'c', 'b', 'e', 'd']);
  // Nodes a and c share group x, the others stand alone. By score the order is a, c, b, e, d. With
  // four places c is passed over, because a already stands for x, and d moves up.
  const grouped = nodes.map(({ relayId }) => ({ relayId, group: 'ac'.includes(relayId) ? 'x' : relayId }));
  assert.deepEqual(placement(msgId, grouped, 4), ['a', 'b', 'e', 'd']);
  assert.deepEqual(placement(msgId, grouped), placement(msgId, grouped.toReversed()));
  // Groups are a preference, not a limit. With a single group and two places, the second place
  // still goes to the next score, c.
  assert.deepEqual(
    placement(
      msgId,
      nodes.map((node) => ({ ...node, group: 'one' })),
      2,
    ),
    ['a', 'c'],
  );
  assert.deepEqual(placement(msgId, nodes, 0), []);
  // Weight 0 moves a from first place to last but doesn't exclude it. The equal weights of the
  // others leave their order as it was.
  const weighted = nodes.map((node) => ({ ...node, weight: node.relayId === 'a' ? 0 : 2 }));
  assert.deepEqual(
    placement(msgId, weighted, 5),
    ['c', 'b', 'e', 'd', 'a'],
    'without weight the last resort',
  );
});

// Padding needs four bytes besides the payload, and the pairs lie on both sides of a limit: 252 +
// 4 = 256 just fits, while 253 + 4 = 257 needs 512. The sizes don't simply double: 1021 + 4 = 1025
// goes straight to 4096.
for (const [length, padded] of [
  [0, 256],
  [252, 256],
  [253, 512],
  [1021, 4096],
  [1_048_572, 1_048_576],
  [1_048_573, 2_097_152],
] as const) {
  test(`${length} bytes are padded to ${padded}`, () => {
    const payload = new Uint8Array(length).fill(5);
    const wrapped = padTo(payload);
    assert.equal(wrapped.length, padded);
    assert.ok(Buffer.from(unpad(wrapped)).equals(payload));
  });
}

test('unpadding gives what is there of a damaged packet', () => {
  // Three bytes are too few for the four-byte length, so they come back as they are. In the next
  // packet the length claims far more than the one byte that follows, and just that byte is
  // returned.
  assert.deepEqual([...unpad(Uint8Array.of(1, 2, 3))], [1, 2, 3]);
  assert.deepEqual([...unpad(Uint8Array.of(255, 0, 0, 0, 9))], [9]);
});

test('signatures of every kind of record', () => {
  const node = makeRecord({ priv, nodeId: pub }, ['http://n.example.org:8820'], 5, 'дом');
  const described = makeServerRecord(server, 'x.org', [], 5);
  const bundle = makeBootstrapBundle(bytesToHex(priv), ['http://a//', 'http://a'], {
    epoch: 3,
    now: 4,
    ttlMs: 5,
  });
  const group = makeGroupRecord(server, {
    roomId: '!r:x',
    domain: 'x',
    name: 'имя',
    members: '12',
    type: 'broadcast',
    updatedAt: 5,
    del: false,
  });
  const ack = signAck(priv, msgId);
  for (const [sig, expected] of [
    [
      ack,
      '7c884e5a1760fe3d432679e5d821431c58c38ad8b4a3fdd2b8f364ce94c89461104100337e1c5fb80f8664ca76e7a46977a46324486d8cc0ece517e33e026c0e',
    ],
    [
      signNodeClaim(priv, pub, 'Ann:x.org'),
      'ba8a958aa6e331bbd9b806b453fdec4c1822d8ee0e634f20901167d4a7f7816506f0d03b4c6ee7f4d06a27cccea64a81015072629e31816f426a577a733e5a03',
    ],
    [
      node.sig,
      'f44a3ed058ffcb2d9fd577f877bfd4db5d0a010ef6b513d252dc28727bd80c91036ffa2e9aeadfc5709c965da24bf664de459d326f6941c11e989e1fb1d78f04',
    ],
    [
      described.sig,
      '714e517974fa72d9083e789acba59c64b12fa060ad4ede4f3b600051dd8337c4d745c265c2a232230dd063ec6622c1845c417cf9538e241f69eb6b85744a1f02',
    ],
    [
      bundle.sig,
      '7abbfd17ee782180bc6c0f6b5be459c63965ce52b3dc654515bf12cee0702e7d02ca20d84d5222555dd50bd6578bffb039af23becbe1a45610ef87405066a701',
    ],
    [
      group.sig,
      'c8d6251a13e3cf7a73ad92d2c34b94a1b649e5c4707f06c23d7c8cfee3d41b95c7a22c69a227d8f54ae46bc9078db9e499b0b66682645451b9142872b7cee605',
    ],
  ] as const) {
    // A mismatch means that the signed bytes have changed. Programs that still build the former
    // bytes would then refuse these records, so a new expected value here is no cure.
    assert.equal(sig, expected);
  }
  assert.ok(verifyAck(pub, msgId, ack));
  assert.ok(!verifyAck(pub, 'cd'.repeat(32), ack));
  assert.ok(!verifyAck(pub, msgId, 'no hex'));
  assert.ok(verifyRecord(node));
  assert.ok(verifyServerRecord(described));
  // The bundle was made at 4 with a lifetime of 5, so 4 + 5 = 9 is the last moment at which it
  // counts.
  assert.ok(verifyBootstrapBundle(bundle, pub, 9));
  assert.ok(!verifyBootstrapBundle(bundle, pub, 10));
  // A record without `del` must verify like one with `del: false`, whereas `true` changes what was
  // signed.
  const { del: _, ...withoutDel }: GroupRecord = group.record;
  assert.ok(verifyGroupRecord(withoutDel, group.sig));
  assert.ok(!verifyGroupRecord({ ...group.record, del: true }, group.sig));
});

test('a text longer than its record allows may lose half a letter, and still verifies after its journey', () => {
  // The emoji takes two UTF-16 units, which makes 95 + 2 = 97. The cut at 96 leaves its first half
  // alone at the end of the name.
  const name = `${'n'.repeat(95)}😀`;
  const { record, sig } = makeGroupRecord(server, {
    roomId: '!r:x',
    domain: 'x',
    name,
    type: 'group',
    del: false,
  });
  assert.equal(record.name.length, 96);
  assert.ok(verifyGroupRecord(JSON.parse(utf8Text(JSON.stringify(record))), sig));
});

const utf8Text = (text: string): string => new TextDecoder().decode(utf8(text));
