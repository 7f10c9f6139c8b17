/** A signed-in user who keeps the homeserver as busy as he can, until this thread is ended. */
import { connect, type Socket } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';
import { parentPort, workerData } from 'node:worker_threads';
import { HttpLine } from './http-line.ts';
import { ROOM, type User } from './process.ts';

/**
 * Puts one named load on a homeserver, as one signed-in user and in a thread of its own. The
 * thread takes a `Deed` from its parent, reports that it has begun and then runs the entry of
 * `DEEDS` with that name. Some loads repeat HTTP requests in endless loops, others set timers that
 * write frames to raw sockets. None has an end of its own, so the parent must terminate the
 * thread.
 */
export interface Deed {
  readonly name: keyof typeof DEEDS;
  readonly port: number;
  readonly user: User;
}

const CLIENT = '/_tarvesk/client/v1/';
const AT_ONCE = 64;
const FLOOD = { frames: 3000, everyMs: 50 };
const { name, port, user } = workerData as Deed;

async function readAgain(path: string): Promise<void> {
  for (;;) {
    const headers = { authorization: `Bearer ${user.token}` };
    const answer = await fetch(`http://127.0.0.1:${port}${CLIENT}${path}`, { headers });
    // Reading to the end frees the connection for the next request and makes the server deliver
    // the whole reply.
    await answer.arrayBuffer();
  }
}

const readMuch = (path: string) => Promise.all(Array.from({ length: AT_ONCE }, () => readAgain(path)));

/** A WebSocket frame. Its mask is zero, so the payload travels as it is. */
const frame = (payload: string): Buffer =>
  Buffer.concat([Buffer.from([0x82, 0x80 | payload.length, 0, 0, 0, 0]), Buffer.from(payload)]);
/**
 * Each frame has 2 bytes of header, 4 of mask and 1 of payload, so this is 21,000 bytes. Sent
 * every 50 ms, it makes 60,000 frames a second on each socket.
 */
const TINY = Buffer.concat(Array(FLOOD.frames).fill(frame('x')));

function openSocket(path: string): Socket {
  const socket = connect(port, '127.0.0.1').on('error', () => {});
  const key = 'Sec-WebSocket-Version: 13\r\nSec-WebSocket-Key: AAAAAAAAAAAAAAAAAAAAAA==';
  socket.write(
    `GET ${path} HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n${key}\r\n\r\n`,
  );
  // Discards what arrives, so that unread data doesn't pile up. `flood` attaches its listener in
  // the same tick and still sees the first bytes.
  return socket.resume();
}

function flood(socket: Socket, first = ''): void {
  // The first data is the reply to the upgrade request; frames must not go out before it.
  socket.once('data', () => {
    if (first) socket.write(frame(first));
    setInterval(() => socket.write(TINY), FLOOD.everyMs);
  });
}

const DEEDS = {
  'reads a long inbox 64 times at once': () => readMuch('inbox?device=d&since=0&ack=1'),
  'reads 500 rooms 64 times at once': () => readMuch('rooms'),
  'sends tiny frames on five sockets'() {
    for (let n = 0; n < 5; n++) flood(openSocket(`/_tarvesk/ws?token=${user.token}&device=d${n}`));
  },
  async 'reacts to posts in a channel of 4,000 readers'() {
    const line = await HttpLine.open(port, user.token);
    // The pause comes after each answer, which keeps this below about 14 reactions a second.
    for (let n = 0; ; n++, await pause(70)) {
      const reaction = { roomId: ROOM, msgId: `old-${n % 100}`, emoji: '+' };
      await line.post(`${CLIENT}rooms/channel/react`, JSON.stringify(reaction));
    }
  },
  async 'sends tiny frames into a call'() {
    const callId = 'ab'.repeat(8);
    const answer = await fetch(`http://127.0.0.1:${port}${CLIENT}relay-ticket`, {
      method: 'POST',
      headers: { authorization: `Bearer ${user.token}` },
      body: JSON.stringify({ callId }),
    });
    // `frame` writes the length beside the mask bit in a single byte, so this text has to stay
    // within 125 bytes.
    const join = JSON.stringify({ callId, ticket: (await answer.json()).ticket });
    for (let n = 0; n < 4; n++) flood(openSocket('/_tarvesk/relay'), join);
  },
};

parentPort?.postMessage('begun');
await DEEDS[name]();
