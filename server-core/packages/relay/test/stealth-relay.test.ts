/*
 * Runs a real relay on the loopback address and talks to it over TLS. Legs from `leg` and `call`
 * speak the whole protocol, while a `stranger` is a bare TLS connection on which a test writes its
 * own bytes, to stop halfway or send something else. Whether somebody has joined is read from
 * `relay.calls`, and a refusal shows as a closed connection. The relay handles its input in its
 * own time, so the tests wait for these effects before they check them.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { memory } from '@tarvesk/basics/memory';
import { createRelay } from '@tarvesk/relay';
import { authToken, encodeFrame, frameKey, SHORT_DECOY_PAGE } from '@tarvesk/transport';
import { until } from '../../../../tests/patience.ts';
import { type Leg, PSK, startRelay } from './tunnel.ts';

const bytes = (text: string) => Buffer.from(text);

test('every frame reaches the other legs of its call, and nobody else', async (t) => {
  const { relay, call } = await startRelay(t);
  // 64 letters is the longest call id accepted here; the next test shows that 65 are refused.
  const [first, second, third] = (await call('a'.repeat(64), 3)) as [Leg, Leg, Leg];
  const [, stranger] = (await call('another', 2)) as [Leg, Leg];
  first.sendFrame(bytes('один'));
  assert.deepEqual(await Promise.all([second.hears(), third.hears()]), ['один', 'один']);
  // Only the first frame joins a call. Later ones that look the same are media.
  second.sendFrame(bytes('{"callId":"another"}'));
  assert.equal(await first.hears(), '{"callId":"another"}');
  first.sendFrame(bytes('два'));
  assert.equal(await second.hears(), 'два');
  stranger.close();
  await stranger.closed;
  for (const leg of [first, second, third]) leg.close();
  // One leg of the other call is still there, so that call must remain when this one, now empty,
  // disappears.
  await until(() => relay.calls.size <= 1);
  assert.deepEqual([...relay.calls.keys()], ['another']);
});

test('a leg that is not admitted is closed without a word', async (t) => {
  // Records what `verify` is asked. The joins without a usable call id must be turned away before
  // that, so just the last three of the list appear here.
  const asked: unknown[][] = [];
  const { relay, leg } = await startRelay(t, {
    verify(callId, ticket) {
      asked.push([callId, ticket]);
      return ticket === 'good';
    },
  });
  // The legs are tried one after another, each awaited until it is closed, so the order of `asked`
  // is fixed. `{ toString: 1 }` would throw if the relay tried to turn it into text.
  for (const join of [
    {},
    { callId: '' },
    { callId: 0, ticket: 'good' },
    { callId: { toString: 1 }, ticket: 'good' },
    { callId: 'x'.repeat(65), ticket: 'good' },
    { callId: 'c', ticket: 'bad' },
    { callId: 'c', ticket: { any: 'thing' } },
    { callId: 'c' },
  ])
    await (await leg(join)).closed;
  const noJson = await leg();
  noJson.sendFrame(bytes('{'));
  await noJson.closed;
  assert.equal(relay.calls.size, 0);
  assert.deepEqual(asked, [
    ['c', 'bad'],
    ['c', { any: 'thing' }],
    ['c', undefined],
  ]);
  // The same call with a good ticket gets in, so the refusals above were due to the joins and not
  // to the relay.
  await leg({ callId: 'c', ticket: 'good' });
  await until(() => relay.calls.has('c'));
});

test('the token may come in pieces; anything else gets a small web page', async (t) => {
  const { relay, stranger } = await startRelay(t);
  const leg = await stranger();
  leg.write(authToken(PSK).subarray(0, 5));
  // The pause lets the first five bytes travel alone. The rest of the token then comes together
  // with the first frame, so the relay must keep what follows the token.
  await new Promise((sent) => setTimeout(sent, 20));
  leg.write(Buffer.concat([authToken(PSK).subarray(5), encodeFrame(frameKey(PSK), bytes('{"callId":"c"}'))]));
  await until(() => relay.calls.has('c'));

  const prober = await stranger();
  const page: Buffer[] = [];
  prober.on('data', (chunk) => page.push(chunk));
  prober.write('GET / HTTP/1.1\r\nHost: img.example.net\r\n\r\n');
  await once(prober, 'close');
  assert.deepEqual(Buffer.concat(page), Buffer.from(SHORT_DECOY_PAGE));
});

test('who has joined no call may not begin a long frame', async (t) => {
  const { stranger } = await startRelay(t);
  const leg = await stranger();
  const long = encodeFrame(frameKey(PSK), new Uint8Array(1024 * 1024));
  // 60,000 bytes of a frame of 1 MiB, with a good token but no join before it. The relay must hang
  // up without waiting for the rest.
  leg.write(Buffer.concat([authToken(PSK), long.subarray(0, 60_000)]));
  // Without reading, the socket would not notice the end of the stream, and "close" might never
  // come.
  leg.resume();
  await once(leg, 'close');
});

test('legs that never finish their frames stay within the memory', async (t) => {
  memory.room = 64 * 1024 * 1024;
  const { stranger } = await startRelay(t);
  // Each leg sends 4 MiB of a 5 MiB frame and then stops. Seventeen of them would hold 68 MiB,
  // more than the room of 64, so at least one must be closed.
  const begun = encodeFrame(frameKey(PSK), new Uint8Array(5 * 1024 * 1024)).subarray(0, 4 * 1024 * 1024);
  const legs = await Promise.all(Array.from({ length: 17 }, () => stranger()));
  for (const [at, leg] of legs.entries()) {
    const join = encodeFrame(frameKey(PSK), bytes(JSON.stringify({ callId: `c${at}` })));
    leg
      .on('error', () => {})
      .resume()
      .write(Buffer.concat([authToken(PSK), join, begun]));
  }
  while (legs.filter(({ closed }) => closed).length < 1) await new Promise((wait) => setTimeout(wait, 5));
});

test('whoever joins no call in time is let go; a call that is only silent goes on', async (t) => {
  const { relay, leg, call, stranger } = await startRelay(t, { joinWithinMs: 1000 });
  await call('c', 1);
  // Neither a connection without a token nor one with a token but no join may stay. The leg of
  // call "c" has been silent since its join for just as long, and is kept.
  await Promise.all([once(await stranger(), 'close'), (await leg()).closed]);
  assert.equal(relay.calls.get('c')?.size, 1);
});

test('there is no relay without a key', () => assert.rejects(createRelay({ psk: '' }), /не задан/));
