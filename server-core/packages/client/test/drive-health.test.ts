import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  cmpVer,
  collectDriveHealth,
  issueText,
  localizeSummary,
  maskAddr,
  type NodeHealthRecord,
  ownerHash,
  summarizeDriveHealth,
} from '@tarvesk/client/drive-health';

const HOUR = 3_600_000;
const NOW = 100 * HOUR;

const node = (addr: string, fields: Partial<NodeHealthRecord> = {}): NodeHealthRecord => ({
  ...{ addr, up: true, err: '', at: NOW, lastOk: NOW, firstSeen: 0 },
  data: { nodeId: addr, version: '2.1.10', rf: 3, chunks: { total: 5, clean: 5 }, drives: [] },
  ...fields,
});
const drive = (id: string, more: object = {}) => ({
  id,
  up: true,
  sharing: true,
  version: '1.0.0',
  addr: id,
  ...more,
});
const codes = (records: NodeHealthRecord[]) =>
  summarizeDriveHealth(records, { now: NOW }).issues.map(({ code }) => code);

for (const [address, shown] of [
  ['https://203.0.113.9:8820/x', 'XX.0.113.9:8820'],
  ['ws://127.0.0.1:8821', 'localhost:8821'],
  ['2001::5', 'XX::5'],
  ['node.example.org', 'node.example.org'],
] as const) {
  test(`shown of ${address}`, () => assert.equal(maskAddr(address), shown));
}

test('versions are compared by their numbers', () => {
  assert.deepEqual([cmpVer('v2.1.10', '2.1.9'), cmpVer('2.1', '2.1.0'), cmpVer('2.1', '2.1.1')], [1, 0, -1]);
});

test('nodes are asked at once, and a silent one keeps its last word', async () => {
  let isDown = false;
  const good = { ok: true, nodeId: 'a', chunks: { total: 7 } };
  const fetchImpl = async (url: string): Promise<Response> => {
    if (url.startsWith('http://old/')) return new Response('', { status: 404 });
    if (url.startsWith('http://odd/')) return new Response('<html>');
    if (isDown) throw new DOMException('late', 'TimeoutError');
    return Response.json(good);
  };
  const bases = ['ws://a:1/drive/v1/', 'http://a:1', 'http://old', 'http://odd'];
  const first = await collectDriveHealth(bases, { fetchImpl });
  assert.deepEqual([...first.values()].map(({ url, err }) => `${url} ${err}`).sort(), [
    'http://a:1 ',
    'http://odd bad',
    'http://old old',
  ]);
  isDown = true;
  const second = (await collectDriveHealth(bases, { fetchImpl, prev: first })).get('http://a:1');
  const { up, err, data, stale, lastOk } = second ?? {};
  assert.deepEqual(
    [up, err, data, stale, lastOk],
    [false, 'timeout', good, true, first.get('http://a:1')?.lastOk],
  );
});

test('chunks of a silent node are in an unknown state, and after an hour it is forgotten', () => {
  const silent = (lastOk: number) => node('b', { up: false, err: 'down', stale: true, lastOk });
  const { chunks, issues, level } = summarizeDriveHealth([node('a'), silent(NOW - 5)], { now: NOW });
  assert.deepEqual([chunks.total, chunks.clean, chunks.stale, level], [10, 5, 5, 'warn']);
  assert.deepEqual(issues, [{ sev: 'warn', code: 'node-down', addr: 'b', n: 5, since: NOW - 5 }]);
  assert.equal(summarizeDriveHealth([node('a'), silent(NOW - HOUR)], { now: NOW }).nodes.length, 1);
});

test('a node under two addresses counts once, a guessed local one that never answered not at all', () => {
  const data = { nodeId: 'same', chunks: { total: 1 } };
  const never = node('localhost:8820', { up: false, data: null, err: 'down' });
  const { nodes } = summarizeDriveHealth([node('XX.1', { data }), node('localhost', { data }), never], {
    now: NOW,
  });
  assert.deepEqual(
    nodes.map(({ addr }) => addr),
    ['localhost'],
  );
});

test('drives: a living report beats a stale one, the own come first, and the long silent go', () => {
  const of = (...drives: object[]) => ({ nodeId: String(Math.random()), chunks: {}, drives });
  const own = ownerHash(' Anna:X.org');
  const records = [
    node('a', {
      data: of(drive('one'), drive('two', { oh: own, version: '1.1.0' }), drive('gone', { up: false })),
    }),
    node('b', { up: false, err: 'down', data: of(drive('one')) }),
  ];
  const seen = new Map([['gone', { firstSeen: 0, lastUp: NOW - HOUR }]]);
  const mine = { ohs: [ownerHash('anna:x.org')] };
  const { drives, table, latest } = summarizeDriveHealth(records, { now: NOW, seen, mine });
  assert.deepEqual(
    drives.map(({ id, up, mine, outdated }) => [id, up, mine, outdated]),
    [
      ['two', true, true, false],
      ['one', true, false, true],
    ],
  );
  assert.deepEqual([table, latest.drive], [{ upIn: 2, upOut: 0, downIn: 0, downOut: 0 }, '1.1.0']);
});

test('running repairs alone are no reason to warn', () => {
  const data = {
    nodeId: 'a',
    chunks: { total: 1 },
    recovery: { active: true, queue: 4, bytesPerSec: 1_048_576 },
  };
  const { level, issues, recovery } = summarizeDriveHealth([node('a', { data })], { now: NOW });
  assert.deepEqual([level, issues, recovery.etaSec], ['ok', [{ sev: 'info', code: 'recovering', n: 1 }], 8]);
});

test('what a hostile node says breaks nothing', () => {
  const data = {
    nodeId: {},
    version: 7,
    rf: 'x',
    chunks: { total: '9', lost: -1 },
    drives: [null, {}, { id: 5, addr: {} }],
  };
  assert.deepEqual(codes([node('a', { data })]), ['drive-down']);
});

for (const [n, text] of [
  [1, '1 чанк'],
  [3, '3 чанка'],
  [12, '12 чанков'],
  [22, '22 чанка'],
] as const) {
  test(`Russian count: ${text}`, () => {
    const issue = { sev: 'warn', code: 'degraded', n } as const;
    assert.equal(issueText(issue), `${text}: не хватает копий, сеть доливает недостающие`);
  });
}

test('a summary in words', () => {
  const silent = node('b', { up: false, err: 'down', data: null });
  const { issues, labels } = localizeSummary(summarizeDriveHealth([silent], { now: NOW }), 'de');
  assert.deepEqual([issues[0]?.text, labels.level.warn], ['Node b is not responding', 'WARNING']);
});
