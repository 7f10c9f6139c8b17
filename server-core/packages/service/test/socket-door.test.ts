import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect, type Socket } from 'node:net';
import { type TestContext, test } from 'node:test';
import { memory } from '@tarvesk/basics/memory';
import { WebSocket } from 'ws';
import { until } from '../../../../tests/patience.ts';
import { listen } from '../../../../tests/ports.ts';
import { createSocketDoor } from '../src/socket-door.ts';

const MIB = 1024 * 1024;
memory.room = 64 * MIB;

/** A door that admits callers who say "join", and turns away those who say "bad token". */
async function openDoor(t: TestContext) {
  const heard: string[] = [];
  const door = createSocketDoor({
    WebSocket,
    maxMessageBytes: 16 * MIB,
    serve(socket, guest) {
      socket.on('message', (data: Buffer) => {
        heard.push(data.length > 100 ? `${data.length} bytes` : String(data));
        if (heard.at(-1) === 'join') guest.admit();
        if (heard.at(-1) === 'bad token') guest.turnAway(4001, 'нет токена');
      });
    },
  });
  const server = createServer().on('upgrade', door.handleUpgrade);
  const port = await listen(server);
  t.after(() => {
    door.close();
    server.close();
  });
  return { heard, port, url: `ws://127.0.0.1:${port}/` };
}

/** A client that never answers when the server closes the connection. */
async function raw(t: TestContext, port: number): Promise<Socket> {
  const socket = connect(port, '127.0.0.1').on('error', () => {});
  t.after(() => socket.destroy());
  socket.write(
    'GET / HTTP/1.1\r\nhost: x\r\nupgrade: websocket\r\nconnection: upgrade\r\n' +
      'sec-websocket-version: 13\r\nsec-websocket-key: AAAAAAAAAAAAAAAAAAAAAA==\r\n\r\n',
  );
  await once(socket, 'data');
  socket.resume();
  return socket;
}

/** The mask is zero, so the payload travels as it is. */
function frame(payload: string | number, isLast = true): Buffer {
  const body = typeof payload === 'string' ? Buffer.from(payload) : Buffer.alloc(payload);
  const head = Buffer.alloc(14);
  head[0] = isLast ? 0x82 : 0x02;
  head[1] = 0xff;
  head.writeBigUInt64BE(BigInt(body.length), 2);
  return Buffer.concat([head, body]);
}

test('strangers may send little, and what comes in one piece with the join passes', async (t) => {
  const { heard, port } = await openDoor(t);
  const stranger = await raw(t, port);
  stranger.write(frame(MIB).subarray(0, 10_000));
  await once(stranger, 'close');

  const caller = await raw(t, port);
  caller.write(Buffer.concat([frame('join'), frame(50_000)]));
  caller.write(frame(10 * MIB));
  caller.write(frame('end'));
  await until(() => heard.at(-1) === 'end');
  assert.deepEqual(heard, ['join', '50000 bytes', `${10 * MIB} bytes`, 'end']);
});

test('the many short messages of one packet are heard one in a turn', async (t) => {
  const { heard, port } = await openDoor(t);
  (await raw(t, port)).write(Buffer.concat([frame('join'), ...Array(500).fill(frame('x'))]));
  let most = 0;
  while (heard.length <= 500) {
    const before = heard.length;
    await new Promise(setImmediate);
    most = Math.max(most, heard.length - before);
  }
  assert.ok(most <= 2, `${most} in a turn`);
});

test('who is turned away learns why, and who ignores it is gone as well', async (t) => {
  const { port, url } = await openDoor(t);
  const client = new WebSocket(url);
  await once(client, 'open');
  client.send('bad token');
  const [code, reason] = await once(client, 'close');
  assert.deepEqual([code, String(reason)], [4001, 'нет токена']);

  const deaf = await raw(t, port);
  deaf.write(frame('bad token'));
  await once(deaf, 'close');
});

test('messages that never end are held up to a bound, and pings between them hide nothing', async (t) => {
  const { port } = await openDoor(t);
  const closed: Socket[] = [];
  const ping = Buffer.from([0x89, 0x80, 0, 0, 0, 0]);
  for (let n = 0; n < 10; n++) {
    const socket = await raw(t, port);
    socket.on('close', () => closed.push(socket));
    socket.write(frame('join'));
    for (let part = 0; part < 8; part++) {
      const piece = frame(MIB, false);
      if (part > 0) piece[0] = 0;
      socket.write(Buffer.concat([piece, ping]));
    }
  }
  await until(() => closed.length >= 2);
});

test('a message in crumbs ends its socket before they fill the memory', async (t) => {
  const { heard, port } = await openDoor(t);
  const crumb = frame('x', false);
  const next = Buffer.from(crumb);
  next[0] = 0;
  const caller = await raw(t, port);
  caller.write(Buffer.concat([frame('join'), crumb, ...Array(2000).fill(next)]));
  await once(caller, 'close');
  assert.deepEqual(heard, ['join']);
});
