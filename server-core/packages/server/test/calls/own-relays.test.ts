import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { ensureOwnCert } from '@tarvesk/platform/tls-cert';
import { connectStealth } from '@tarvesk/transport';
import { until } from '../../../../../tests/patience.ts';
import { freePorts } from '../../../../../tests/ports.ts';
import { createOwnRelays } from '../../src/calls/own-relays.ts';

async function start(t: TestContext, cfg: { relayUrl?: string; startRelay?: boolean }, env = {}) {
  const lines: string[] = [];
  const note = (line: string) => void lines.push(line);
  const tickets = { relayTicketOk: (_: string, ticket: unknown) => ticket === 'good' };
  const relays = createOwnRelays({ cfg: { relayUrl: undefined, ...cfg }, tickets, env, log: note });
  await relays.start();
  t.after(relays.stop);
  return { relays, lines };
}

test('the relays start on their ports, admit legs by ticket, and take the ports of others once they are free', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'calls-'));
  const before = process.env.TARVESK_TLS_DIR;
  process.env.TARVESK_TLS_DIR = ensureOwnCert(folder) ?? '';
  t.after(() => {
    process.env.TARVESK_TLS_DIR = before ?? '';
    rmSync(folder, { recursive: true });
  });
  const [port = 0, rendezvous = 0, udp = 0] = await freePorts(3);
  const env = {
    TARVESK_RELAY_PSK: 'ключ',
    TARVESK_RENDEZVOUS_PORT: String(rendezvous),
    TARVESK_UDP_RELAY_PORT: String(udp),
  };
  const cfg = { relayUrl: `stealth://127.0.0.1:${port} ` };
  const up = [
    `✅ relay для звонков слушает :${port}`,
    `✅ rendezvous (наш STUN) слушает UDP :${rendezvous}`,
    `✅ UDP-реле звонков слушает UDP :${udp}`,
  ];
  const first = await start(t, cfg, env);
  assert.deepEqual(first.lines, up);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const second = await start(t, cfg, env);
  assert.equal(second.lines.filter((line) => /^⚠ .* НЕ запущен.*EADDRINUSE/.test(line)).length, 3);

  const leg = async (ticket: string) => {
    const gone = Promise.withResolvers<void>();
    const options = { host: '127.0.0.1', port, servername: 'img.example.net', psk: 'ключ', onFrame() {} };
    const link = await connectStealth({ ...options, onClose: gone.resolve });
    link.sendFrame(Buffer.from(JSON.stringify({ callId: 'c', ticket })));
    return gone.promise;
  };
  await leg('bad');
  assert.equal(first.relays.busy(), false);
  const gone = leg('good');
  await until(() => first.relays.busy());
  first.relays.stop();
  await gone;
  t.mock.timers.tick(60_000);
  await until(() => second.lines.length === 6);
  assert.deepEqual(second.lines.slice(3).toSorted(), up.toSorted());
  assert.equal(second.relays.relay?.port, port);
});

test('no relay starts without its key, none at all where they are switched off', async (t) => {
  const ports = { TARVESK_RENDEZVOUS_PORT: 'x', TARVESK_UDP_RELAY_PORT: '0' };
  const { lines } = await start(t, { relayUrl: 'stealth://127.0.0.1:8810' }, ports);
  assert.match(lines[0] ?? '', /^⚠ relay НЕ запущен на :8810: .*TARVESK_RELAY_PSK/);
  assert.match(lines[1] ?? '', /^⚠ rendezvous НЕ запущен: TARVESK_RENDEZVOUS_PORT/);
  assert.equal(lines.length, 3);
  assert.deepEqual((await start(t, { startRelay: false })).lines, []);
  assert.deepEqual((await start(t, {}, { TARVESK_NO_INPROC_RELAY: '1' })).lines, []);
});
