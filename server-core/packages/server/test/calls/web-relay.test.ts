import assert from 'node:assert/strict';
import { once } from 'node:events';
import { test } from 'node:test';
import { memory } from '@tarvesk/basics/memory';
import { WebSocket } from 'ws';
import { createRelayTickets } from '../../src/calls/relay-ticket.ts';
import { type LiveServer, startLiveServer } from '../realtime/fixture.ts';

const CALL = '0123456789abcdef';

/** Joins a call as soon as the socket is open. The relay gives no answer to that, but may close the socket at once. */
async function leg({ origin, tickets }: LiveServer, join?: unknown) {
  const socket = new WebSocket(`${origin}/_tarvesk/relay`);
  const closed = new Promise((resolve) => socket.once('close', resolve));
  await once(socket, 'open');
  const usual = { callId: CALL, ticket: tickets.relayTicket(CALL) };
  if (join !== null)
    socket.send(Buffer.from(typeof join === 'string' ? join : JSON.stringify(join ?? usual)));
  return Object.assign(socket, { closed });
}

async function joined(home: LiveServer) {
  const socket = await leg(home);
  socket.ping();
  await once(socket, 'pong');
  return socket;
}

test('up to four legs hear each other, and nobody else', async (t) => {
  const home = await startLiveServer(t);
  assert.equal(home.relay.busy(), false);
  const legs = [await joined(home), await joined(home), await joined(home), await joined(home)];
  const fifth = await leg(home);
  fifth.send('uninvited');
  await fifth.closed;

  const [speaker, ...listeners] = legs;
  const heard = Promise.all(listeners.map((listener) => once(listener, 'message')));
  speaker?.send('sound');
  for (const [data, isBinary] of await heard) assert.deepEqual([String(data), isBinary], ['sound', true]);

  assert.equal(home.relay.busy(), true);
  // Sockets that have fallen silent must not hold the call for ever.
  for (const socket of legs) Object.assign(socket, { _autoPong: false });
  home.relay.heartbeat();
  home.relay.heartbeat();
  await Promise.all(legs.map(({ closed }) => closed));
  assert.equal(home.relay.busy(), false);
});

test('a leg that does not join properly is closed', async (t) => {
  const home = await startLiveServer(t, { joinWithinMs: 50 });
  for (const join of [
    'no json',
    { ticket: 'x' },
    { callId: 'a'.repeat(65) },
    { callId: CALL, ticket: '0'.repeat(32) },
    null,
  ]) {
    await (await leg(home, join)).closed;
  }
});

test('legs that never finish their frames stay within the memory', async (t) => {
  memory.room = 64 * 1024 * 1024;
  const home = await startLiveServer(t);
  const legs = await Promise.all(
    Array.from({ length: 40 }, async (_, n) => {
      const callId = `${CALL}${n}`;
      return leg(home, { callId, ticket: home.tickets.relayTicket(callId) });
    }),
  );
  for (const socket of legs) socket.on('error', () => {}).send(Buffer.alloc(2_000_000), { fin: false });
  while (legs.filter(({ readyState }) => readyState === WebSocket.CLOSED).length < 3)
    await new Promise((wait) => setTimeout(wait, 5));
});

test('a ticket is for one call, and outlives a restart', async (t) => {
  const { store } = await startLiveServer(t);
  const { relayTicket } = createRelayTickets(store);
  const { relayTicketOk } = createRelayTickets(store);
  assert.match(relayTicket(CALL), /^[0-9a-f]{32}$/);
  assert.ok(relayTicketOk(CALL, relayTicket(CALL)));
  assert.equal(relayTicketOk('another', relayTicket(CALL)), false);
  assert.equal(relayTicketOk(CALL, ''), false);
});
