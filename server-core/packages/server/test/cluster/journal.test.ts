import assert from 'node:assert/strict';
import { test } from 'node:test';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { ed25519Pair } from '@tarvesk/crypto/primitives';
import { ownerOf, Wal } from '../../src/cluster/log.ts';
import { createReplicationNode } from '../../src/cluster/replicator.ts';
import { makeHttpTransport, signEnvelope } from '../../src/cluster/transport.ts';

const NODES = ['10.0.0.1', '10.0.0.2', '10.0.0.3'];
const USERS = Array.from({ length: 200 }, (_, at) => `user${at}:x.org`);

/** Nodes that reach each other without a network; those in `away` neither send nor hear. */
function connectedNodes({ rf = 2 } = {}) {
  const away = new Set<string>();
  const sent: string[] = [];
  const handlers = new Map<string, (from: string, message: unknown) => void>();
  const nodes = NODES.map((id) =>
    createReplicationNode({
      id,
      nodes: NODES,
      rf,
      transport: {
        onMessage: (handler) => handlers.set(id, handler),
        send(to, message) {
          const text = JSON.stringify(message);
          sent.push(JSON.parse(text).t);
          if (!away.has(id) && !away.has(to)) queueMicrotask(() => handlers.get(to)?.(id, JSON.parse(text)));
        },
      },
    }),
  );
  const nodeOf = (id: string) => nodes[NODES.indexOf(id)] as (typeof nodes)[number];
  const ownedBy = (id: string) => USERS.find((user) => ownerOf(user, NODES) === id) ?? '';
  return { nodes, nodeOf, ownedBy, away, sent };
}
const settled = () => new Promise((done) => setImmediate(done));

test('the owner of a user is the same in any order; without a node only its users move', () => {
  for (const user of USERS) {
    const owner = ownerOf(user, NODES);
    assert.equal(ownerOf(user, NODES.toReversed()), owner);
    const others = NODES.filter((id) => id !== NODES[1]);
    if (owner !== NODES[1]) assert.equal(ownerOf(user, others), owner);
  }
});

test('an entry counts once, by its id and by its message', () => {
  const wal = new Wal('a');
  const first = wal.appendAuthoritative({ user: 'u', kind: 'dm', msgId: 'm1' });
  assert.equal(wal.appendAuthoritative({ user: 'u', kind: 'dm' }).seq, 2);
  assert.equal(wal.apply(first), false);
  const again = { ...first, lid: 'b:1', origin: 'b', seq: 9 };
  assert.equal(wal.apply(again), false);
  assert.deepEqual([wal.has('b:1'), wal.userSeq.get('u')], [true, 2]);
});

test('a restarted node gives out no journal id that the others already hold', () => {
  const lids = [1000, 1001].map(
    (now) => new Wal('a', () => now).appendAuthoritative({ user: 'u', kind: 'dm' }).lid,
  );
  assert.equal(new Set(lids).size, 2);
});

test('a write anywhere is numbered by the owner, copied once and known everywhere', async () => {
  const { nodes, nodeOf, ownedBy, sent } = connectedNodes({ rf: 3 });
  const user = ownedBy('10.0.0.3');
  const written = await nodeOf('10.0.0.1').write({ user, kind: 'dm', msgId: 'm1' });
  assert.deepEqual(await nodeOf('10.0.0.2').write({ user, kind: 'dm', msgId: 'm1' }), written, 'asked again');
  assert.equal((await nodeOf('10.0.0.3').write({ user, kind: 'dm' })).seq, 2);
  await settled();
  assert.deepEqual(new Set(nodes.map(({ wal }) => wal.snapshot())).size, 1);
  assert.equal(sent.filter((kind) => kind === 'store').length, 3);

  const alone = connectedNodes({ rf: 1 });
  await alone.nodeOf('10.0.0.3').write({ user, kind: 'dm' });
  assert.ok(!alone.sent.includes('store'));
});

test('a node that was away gets exactly what it lacks, however much that is', async () => {
  const { nodeOf, ownedBy, away, sent } = connectedNodes({ rf: 1 });
  const [writer, late] = [nodeOf('10.0.0.1'), nodeOf('10.0.0.2')];
  const user = ownedBy('10.0.0.1');
  away.add('10.0.0.2');
  for (let count = 0; count < 3; count++)
    await writer.write({ user, kind: 'dm', data: 'x'.repeat(1_500_000) });
  away.clear();
  sent.length = 0;
  late.antiEntropy('10.0.0.1');
  await settled();
  assert.deepEqual([late.wal.missing([]).map(({ seq }) => seq), sent.length], [[1, 2, 3], 4]);
});

test('a write whose owner is away fails after five seconds', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { nodeOf, ownedBy, away } = connectedNodes();
  away.add('10.0.0.3');
  const write = nodeOf('10.0.0.1').write({ user: ownedBy('10.0.0.3'), kind: 'dm' });
  t.mock.timers.tick(5000);
  await assert.rejects(write, { message: 'timeout forward' });
});

test('the channel hears only fresh messages of known nodes', () => {
  const now = 1_800_000_000;
  const { privateKey, publicKey } = ed25519Pair();
  const peer = (pub: string) => ({ url: '', pub });
  const channel = makeHttpTransport({
    selfId: 'a',
    privHex: '',
    peers: new Map([
      ['b', peer(bytesToHex(publicKey))],
      ['keyless', peer('')],
    ]),
    dial: async () => ({ status: 0, body: '' }),
    now: () => now * 1000,
  });
  const heard: unknown[] = [];
  channel.onMessage((from, message) => heard.push([from, message]));
  const signed = (from: string, age = 0) => signEnvelope(from, bytesToHex(privateKey), { t: 'x' }, now - age);
  for (const [envelope, expected] of [
    [signed('b', 119), undefined],
    [signed('b', 121), 'bad sig'],
    [signed('b', -121), 'bad sig'],
    [signed('stranger'), 'unknown peer'],
    [signed('keyless'), 'bad sig'],
    [{ ...signed('b'), body: '{"t":"y"}' }, 'bad sig'],
    [null, 'unknown peer'],
  ] as const) {
    const verdict = channel.handleIncoming(JSON.stringify(envelope));
    assert.equal(verdict.ok ? undefined : verdict.error, expected);
  }
  const bloated = JSON.stringify({ ...signed('b'), ...Array(1000).fill(1) });
  for (const text of ['{', '[[]]', bloated])
    assert.deepEqual(channel.handleIncoming(text), { ok: false, error: 'bad json' });
  assert.deepEqual(heard, [['b', { t: 'x' }]]);
});
