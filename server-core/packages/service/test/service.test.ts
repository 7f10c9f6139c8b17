import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHandler, openService, type Part, ServiceRequest } from '../src/index.ts';

const open = (parts: Part<ServiceRequest>[]) =>
  openService({
    parts,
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
