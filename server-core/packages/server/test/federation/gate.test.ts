import assert from 'node:assert/strict';
import type { IncomingMessage } from 'node:http';
import { type TestContext, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { fedHash } from '@tarvesk/network';
import { createBinding } from '../../src/federation/binding.ts';
import { createCallerLimit } from '../../src/federation/caller-limit.ts';
import { createCheck } from '../../src/federation/check.ts';
import { createNetwork, FED, type Homeserver, START, startHomeserver } from './homeserver.ts';

const MINUTE = 60_000;
const DAY = 86_400_000;
const UNSIGNED = [403, 'Нужна подпись сервера: обновите Tarvesk-сервер'];
const MALFORMED = [403, 'неверная подпись сервера'];
const EXPIRED = [403, 'подпись сервера просрочена (проверьте часы)'];
const MISMATCH = [403, 'подпись сервера не сходится'];
const ACCEPTED = [200, undefined];

type Signed = Record<string, unknown> & { _fsig: Record<string, unknown> };

/** Two homeservers. "home" serves a second domain as well, and "peer" writes to bob there. */
async function twoServers(t: TestContext) {
  const network = createNetwork();
  const home = await startHomeserver(t, network, 'home.test', { domains: ['home.test', 'second.test'] });
  const peer = await startHomeserver(t, network, 'peer.test');
  return { ...network, home, peer, bob: home.user('bob') };
}

const letter = (peer: Homeserver, to: string, target = 'home.test') =>
  peer.signFed(target, `${FED}send`, { to, from: 'eve:peer.test', msgId: crypto.randomUUID() }) as Signed;

test('the gate answers each wrong signature with its own refusal', async (t) => {
  const { clock, home, peer, bob } = await twoServers(t);
  const cases: [
    name: string,
    body: object,
    expected: unknown[],
    at?: number,
    headers?: Record<string, string>,
  ][] = [
    ['a good one', letter(peer, bob), ACCEPTED],
    ['addressed to another served domain', letter(peer, bob, 'second.test'), ACCEPTED],
    ['addressed to somebody else', letter(peer, bob, 'third.test'), MISMATCH],
    ['a body changed afterwards', { ...letter(peer, bob), msgId: 'other' }, MISMATCH],
    ['members in another order', Object.fromEntries(Object.entries(letter(peer, bob)).reverse()), ACCEPTED],
    ['nine minutes old', letter(peer, bob), ACCEPTED, START + 9 * MINUTE],
    ['eleven minutes old', letter(peer, bob), EXPIRED, START + 11 * MINUTE],
    ['eleven minutes ahead', letter(peer, bob), EXPIRED, START - 11 * MINUTE],
    [
      '20 days old, out of a dead drop',
      letter(peer, bob),
      ACCEPTED,
      START + 20 * DAY,
      { 'x-tarvesk-dd': home.ddSecret },
    ],
    [
      '20 days old, and a guess at the secret',
      letter(peer, bob),
      EXPIRED,
      START + 20 * DAY,
      { 'x-tarvesk-dd': '0' },
    ],
    ['no signature', { to: bob, from: 'eve:peer.test' }, UNSIGNED],
    ['no object', [], [400, 'нужен JSON-объект']],
    ['an id that fills records', letter(peer, 'b'.repeat(600)), [400, 'Слишком длинное поле to']],
  ];
  for (const [name, body, expected, at = START, headers] of cases) {
    clock.now = at;
    const reply = await peer.post('home.test', 'send', body, headers);
    assert.deepEqual([reply.status, reply.body.error], expected, name);
  }
  clock.now = START;
  const posing = letter(peer, bob);
  for (const [name, change] of [
    ['the receiver as origin', { o: 'home.test' }],
    ['its second domain as origin', { o: 'SECOND.test' }],
    ['a path as origin', { o: 'peer.test/x' }],
    ['a short nonce', { n: 'ab' }],
  ] as const) {
    const reply = await peer.post('home.test', 'send', { ...posing, _fsig: { ...posing._fsig, ...change } });
    assert.deepEqual([reply.status, reply.body.error], MALFORMED, name);
  }
});

test('of two copies of one request, sent together or later, one passes', async (t) => {
  const { home, peer, bob } = await twoServers(t);
  const body = letter(peer, bob);
  const together = await Promise.all([1, 2].map(() => peer.post('home.test', 'send', body)));
  assert.deepEqual(together.map(({ status }) => status).sort(), [200, 409]);
  assert.equal((await peer.post('home.test', 'send', body)).body.error, 'повтор запроса');
  assert.equal(home.heldBy(bob).length, 1);
});

test('a body nested without end is refused, not computed', async (t) => {
  const { peer } = await twoServers(t);
  const deep = `{"_fsig":{"o":"peer.test"},"x":${'['.repeat(1000)}${']'.repeat(1000)}}`;
  const reply = await peer.post('home.test', 'send', JSON.parse(deep));
  assert.equal(reply.status, 413);
});

test('media requests are signed in a header, over the query as it was sent', async (t) => {
  const { peer, resolver } = await twoServers(t);
  const path = `${FED}media-recv-init?id=a%2Fb&total=3`;
  const post = async (target: string, header: string) => {
    const response = await fetch(resolver['home.test'] + target, {
      method: 'POST',
      headers: { 'x-tarvesk-fed': header },
    });
    return response.status;
  };
  assert.equal(await post(path, peer.signFedHeader('home.test', path)), 200);
  assert.equal(await post(`${path}0`, peer.signFedHeader('home.test', path)), 403);
  assert.equal(await post(path, 'peer.test;1;2'), 403);
});

test('an unsigned destructive request counts only when its sender confirms it', async (t) => {
  const { home, peer, bob } = await twoServers(t);
  const path = `${FED}conv-purge`;
  const body = { to: bob, from: 'eve:peer.test', msgIds: [], mediaIds: [], _vid: 'v1' };
  const { _fsig, ...noted } = peer.signFed('home.test', path, body);
  peer.store.fedPendingPut('v1', path, fedHash(noted));
  const ask = async (change: object, origin: string) =>
    (await peer.post('home.test', 'conv-purge', { ...body, ...change }, { 'x-tarvesk-origin': origin }))
      .status;

  assert.equal(await ask({}, 'peer.test'), 200);
  assert.equal(await ask({ msgIds: ['m'] }, 'peer.test'), 403, 'another body than the sender knows');
  assert.equal(await ask({ _vid: 'v2' }, 'peer.test'), 403, 'unknown to the sender');
  const asked = peer.received.length;
  assert.equal(await ask({}, 'home.test'), 403, 'the receiver itself');
  assert.equal(await ask({ from: 'bob:home.test' }, 'peer.test'), 403, 'a user of another server');
  assert.equal(await ask({ from: '' }, 'peer.test'), 403, 'nobody');
  assert.equal(peer.received.length, asked);
  assert.equal(home.framesOf(bob, 'conv-purge').length, 1);
});

test('an unsigned caller makes the server ask only so many others at a time, and 24 of them stop no other', async (t) => {
  const { home } = await twoServers(t);
  const waiting: (() => void)[] = [];
  const ask = () => new Promise<null>((resolve) => waiting.push(() => resolve(null)));
  const rules = { ...home.rules, clientIp: ({ headers }: IncomingMessage) => String(headers.from) };
  const { fedVerified } = createBinding({ rules, ask, limited: createCallerLimit() });
  const verify = (from: string) => {
    const request = { headers: { 'x-tarvesk-origin': 'x.test', from } } as unknown as IncomingMessage;
    return fedVerified(request, `${FED}delete`, null, { _vid: 'v' });
  };
  const asked = Array.from({ length: 24 * 30 }, (_, n) => verify(`192.0.${n % 24}.1`));
  await nextTurn();
  const begun = waiting.length;
  assert.ok(begun < 200);
  asked.push(verify('2001:db8::1'));
  await nextTurn();
  assert.equal(waiting.length, begun + 1);
  while (waiting.length > 0) {
    waiting.shift()?.();
    await nextTurn();
  }
  await Promise.all(asked);
});

test('a large body is looked at only when all else about its signature is in order', async () => {
  const fedKeyOf = async (origin: string) => (origin === 'known.test' ? 'a'.repeat(64) : null);
  const rules = { domains: ['home.test'], isOurDomain: (domain: unknown) => domain === 'home.test' };
  const check = createCheck({ rules, fedKeyOf, now: () => START });
  let isHashed = false;
  const claim = { o: 'known.test', ts: START, n: 'abcdef01', s: 'b'.repeat(128) };
  const body = {
    get large() {
      isHashed = true;
      return 1;
    },
  };
  const request = { path: '/', caller: '', body };
  for (const change of [{ o: '?' }, { ts: 0 }, { n: '' }, { s: 'b' }, { o: 'new.test' }]) {
    assert.equal((await check({ ...request, claim: { ...claim, ...change } })).ok, false);
  }
  assert.equal(isHashed, false);
  assert.equal((await check({ ...request, claim })).ok, false);
  assert.equal(isHashed, true);
});
