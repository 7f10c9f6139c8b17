import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { join } from 'node:path';
import { test } from 'node:test';
import { ensureOwnCert, tlsPair } from '@tarvesk/platform/tls-cert';
import { emptyFolder } from '../../../../tests/folder.ts';
import { createHandler, openService, type Part, readTls, ServiceRequest, type Tls } from '../src/index.ts';

const open = (parts: Part<ServiceRequest>[], tls: Tls | null = null) =>
  openService({
    parts,
    tls,
    handler: (routes) => createHandler({ routes, request: (arrival) => new ServiceRequest(arrival) }),
    ports: [0],
    host: '127.0.0.1',
    log: () => {},
  });

test('parts start once the ports are open; one that fails ends them all and closes the ports', async () => {
  const steps: string[] = [];
  let port = 0;
  const part = (name: string, start: Part<ServiceRequest>['start'] = () => {}): Part<ServiceRequest> => ({
    start,
    stop: () => steps.push(`${name} stops`),
    close: () => steps.push(`${name} closes`),
  });
  const asking: Part<ServiceRequest> = {
    ...part('asking', async ({ boundPorts, take }) => {
      port = boundPorts[0] ?? 0;
      const reply = await fetch(`http://127.0.0.1:${port}/name`);
      const packet = await take({ method: 'GET', url: '/name', from: 'here' });
      assert.deepEqual(await reply.json(), packet.body);
      steps.push('asked');
    }),
    routes: [{ method: 'GET', path: '/name', access: 'open', handle: () => ({ name: 'x' }) }],
  };
  const failing = part('failing', () => Promise.reject(new Error('no key')));

  await assert.rejects(open([asking, failing]), /no key/);
  assert.deepEqual(steps, ['asked', 'failing stops', 'asking stops', 'failing closes', 'asking closes']);
  await assert.rejects(fetch(`http://127.0.0.1:${port}/name`));
});

test('a stranger who never finishes the TLS handshake holds up the end for a few seconds only', async (t) => {
  const folder = emptyFolder(t);
  ensureOwnCert(folder);
  const service = await open([], tlsPair(folder));
  const [server] = service.servers.values();
  const stranger = connect(service.boundPorts[0] ?? 0, '127.0.0.1').on('error', () => {});
  await once(server ?? assert.fail(), 'connection');
  t.mock.timers.enable({ apis: ['setTimeout'] });
  service.closeAll();
  t.mock.timers.tick(5000);
  await service.closed;
  stranger.destroy();
});

test('a key of another kind than its certificate is not taken for a pair', (t) => {
  const folder = emptyFolder(t);
  ensureOwnCert(folder);
  const cert = join(folder, 'cert.pem');
  const other = join(folder, 'other.pem');
  const { privateKey } = generateKeyPairSync('ed25519');
  writeFileSync(other, privateKey.export({ type: 'pkcs8', format: 'pem' }));
  const lines: string[] = [];
  assert.ok(readTls(cert, join(folder, 'key.pem'), assert.fail));
  assert.equal(
    readTls(cert, other, (line) => lines.push(line)),
    null,
  );
  assert.equal(lines.length, 1);
});
