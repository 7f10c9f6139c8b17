import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AppError } from '@tarvesk/basics';
import { createPeerClient, type HttpRequest } from '@tarvesk/platform';

const PUBLIC = 'http://node.example.org:8820';
const STRANGER = 'http://127.0.0.1:1';

for (const [name, ownUrl, named, endpoint, expected] of [
  ['a stranger', PUBLIC, [PUBLIC], STRANGER, false],
  ['a stranger, for whom no address is set', undefined, [], STRANGER, false],
  ['a named one by a private name', undefined, ['http://node-2:8820'], 'http://node-2:8820', true],
  ['a stranger on a private network', 'http://192.168.1.2:8820', [], STRANGER, true],
  ['a stranger beside a private named one', PUBLIC, ['http://10.0.0.5:2'], STRANGER, true],
  ['a stranger beside the own node of a public server', PUBLIC, ['http://[::1]:2'], STRANGER, false],
  ['a stranger where all stand on this machine', undefined, ['http://[::1]:2'], STRANGER, true],
  ['a stranger in the network around it', 'http://127.0.0.1:2', [], 'http://192.168.1.1', false],
  ['a stranger beside a public IPv6 one', 'http://[2a00:1450::1]', [], STRANGER, false],
] as const) {
  test(`private addresses: ${name}`, async () => {
    let asked: HttpRequest | undefined;
    const peers = createPeerClient({
      http: {
        async request(request) {
          asked = request;
          return { status: 400, headers: {}, body: Buffer.from('{"ok":false}') };
        },
      },
      ownUrl,
      named: () => named,
    });
    const reply = await peers.askJson({ endpoint, path: '/dd/health', timeoutMs: 1, maxBytes: 1 });
    assert.deepEqual(reply, { ok: false });
    assert.deepEqual([asked?.url, asked?.allowPrivate], [`${endpoint}/dd/health`, expected]);
  });
}

for (const [code, minutes] of [
  ['TIMEOUT', 5],
  ['ECONNREFUSED', 1],
] as const) {
  test(`after ${code} a node is asked last for ${minutes} minutes, whatever it answers meanwhile`, async () => {
    const clock = { now: 1000 };
    let failure: AppError | undefined;
    const peers = createPeerClient({
      http: {
        async request() {
          if (failure) throw failure;
          return { status: 200, headers: {}, body: Buffer.from('a parked page') };
        },
      },
      now: () => clock.now,
    });
    const request = { endpoint: PUBLIC, path: '/', timeoutMs: 1, maxBytes: 1 };
    await assert.rejects(peers.askJson(request));
    assert.equal(peers.heardAt(PUBLIC), 0);
    failure = new AppError('', { code });
    await assert.rejects(peers.ask(request));
    failure = undefined;
    await peers.ask(request);
    assert.equal(peers.heardAt(PUBLIC), 1000);
    clock.now += minutes * 60_000 - 1;
    assert.ok(peers.isSilent(PUBLIC));
    clock.now += 1;
    assert.ok(!peers.isSilent(PUBLIC));
  });
}
