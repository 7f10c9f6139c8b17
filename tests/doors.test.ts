import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';

const ROOT = join(import.meta.dirname, '..');

/**
 * The files that let strangers reach a program, with what bounds them there. Routes and WebSocket paths are not listed, since
 * they stand behind the first two.
 */
const DOORS = {
  'service/src/listeners.ts': 'HTTP: connections of strangers; bodies and replies that callers make it hold',
  'service/src/socket-door.ts': 'WebSockets: 4 KB and a deadline until admitted; unfinished messages',
  'transport/src/stealth/listener.ts': 'the tunnel: connections of strangers, a deadline, unfinished frames',
  'transport/src/udp-quic/socket.ts': 'every datagram; who opens one stands below',
  'server/src/bots/area.ts': 'closes with the first caller, whom the bot API then serves',
  'relay/src/rendezvous.ts': 'UDP: one answer for each probe, nothing kept',
  'relay/src/udp-relay.ts': 'UDP: connections that strangers name',
} as const;

/** These files open sockets, but let no stranger in: they only ask others, or run on a developer's machine. */
const NO_DOORS = ['relay/src/demo.ts', 'transport/src/udp-quic/link.ts', 'transport/src/udp-quic/ping.ts'];

const OPENS = [
  /import [^;]*\b(?:createServer|createSocket)\b[^;]* from 'node:/,
  /nodeHttp\.createServer/,
  /new WebSocketServer/,
  /\bopenUdpSocket\b/,
];

test('no program has a door beside those with locks', () => {
  const packages = join(ROOT, 'server-core/packages');
  const opening = globSync('*/src/**/*.{ts,js}', { cwd: packages }).filter((file) => {
    const source = readFileSync(join(packages, file), 'utf8');
    return OPENS.some((sign) => sign.test(source));
  });
  assert.deepEqual(opening.sort(), [...Object.keys(DOORS), ...NO_DOORS].sort());
});
