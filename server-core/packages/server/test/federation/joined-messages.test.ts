import assert from 'node:assert/strict';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { type Fields, listOf } from '@tarvesk/wire';
import { serve } from '../../../../../tests/ports.ts';
import { outboxOf } from '../store/reading.ts';
import { FED, twoServers } from './homeserver.ts';

const HOUR = 3_600_000;
const [TAKEN, WAITS] = [
  { delivered: true, queued: false },
  { delivered: false, queued: true },
];

/** Changes the other homeserver's answer to three messages. Null cuts the line before it arrives. */
type Answer = [status: number, data: object];
const cases: {
  name: string;
  change?: (answer: Fields) => Answer | null;
  results: object[];
  /** The requests that the other homeserver gets at once. */
  routes?: string[];
}[] = [
  { name: 'takes them', results: [TAKEN, TAKEN, TAKEN] },
  {
    name: 'answers half',
    change: ({ results }) => [200, { results: listOf(results).slice(0, 1) }],
    results: [TAKEN, WAITS, WAITS],
  },
  { name: 'is killed over them', change: () => null, results: [WAITS, WAITS, WAITS] },
  {
    name: 'takes them one by one only',
    change: () => [404, { error: 'Неизвестный маршрут' }],
    results: [TAKEN, TAKEN, TAKEN],
    routes: ['send-many', 'send', 'send', 'send'],
  },
];

for (const { name, change, results, routes = ['send-many'] } of cases)
  test(`messages that leave together arrive once and in order at a server that ${name}`, async (t) => {
    const { clock, resolver, home, peer, ann, bob } = await twoServers(t);
    const base = resolver['peer.test'];
    const posts: string[] = [];
    resolver['peer.test'] = await serve(t, async (req, res) => {
      const { method = '', url = '' } = req;
      const body = method === 'POST' ? await text(req) : undefined;
      const answer = await fetch(base + url, { method, ...(body && { body }) });
      const data = (await answer.json()) as Fields;
      const route = url.slice(FED.length);
      if (method === 'POST') posts.push(route);
      const changed = change && route === 'send-many' ? change(data) : ([answer.status, data] as const);
      if (changed) res.writeHead(changed[0]).end(JSON.stringify(changed[1]));
      else res.destroy();
    });

    const write = (...ids: string[]) =>
      Promise.all(ids.map((msgId) => home.deliver({ from: ann, to: bob, msgId })));
    assert.deepEqual(await write('1', '2', '3'), results);
    assert.deepEqual(posts.splice(0), routes);
    await home.drainOutbox();
    assert.deepEqual(outboxOf(home.store), []);
    assert.deepEqual(peer.idsHeldBy(bob), ['1', '2', '3']);

    if (routes.length === 1) return;
    posts.length = 0;
    await write('4', '5');
    clock.now += HOUR;
    await write('6', '7');
    assert.deepEqual(posts, ['send', 'send', 'send-many', 'send', 'send'], 'asked again after an hour');
  });

test('what a server refuses of messages that came together takes none of the others with it', async (t) => {
  const { home, peer, ann: from, bob } = await twoServers(t);
  const long = 'x'.repeat(40 * 1024);
  const results = await Promise.all([
    home.deliver({ from, to: bob, msgId: '1' }),
    home.deliver({ from, to: 'nobody:peer.test', msgId: '2' }),
    home.deliver({ from, to: bob, msgId: 'odd', fromDevice: 1 }),
    home.deliver({ from, to: bob, msgId: '3', ct: long }),
    home.deliver({ from, to: bob, msgId: '4', ct: long }),
    home.deliver({ from: 'eve:far.test', to: bob, msgId: '5', roomId: '!r:home.test' }),
  ]);
  assert.deepEqual(results, [
    TAKEN,
    { delivered: false, queued: false, gone: 'no-such-user' },
    WAITS,
    TAKEN,
    TAKEN,
    TAKEN,
  ]);
  const posts = peer.received.filter((line) => line.startsWith('POST')).map((line) => line.split(FED)[1]);
  assert.deepEqual(posts, ['send-many', 'send-many'], 'and no request is larger than a light one');
});
