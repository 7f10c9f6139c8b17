import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AppError, MIB } from '@tarvesk/basics';
import { chunkIdOf } from '@tarvesk/network';
import type { HttpClient, HttpRequest } from '@tarvesk/platform';
import { createFleetChunks } from '../../src/drive-directory/chunks.ts';
import { createNodeRequests } from '../../src/drive-directory/node-requests.ts';

function chunksOver(http: Pick<HttpClient, 'request'>, keepers: readonly string[] = []) {
  const needs = { localNode: '', isLocalNodeGuessed: false, named: () => [], ownUrl: '', now: Date.now };
  return createFleetChunks(createNodeRequests({ http, ...needs }), { keepers: () => [...keepers] });
}

test('a node on this machine that nobody has named is asked unless nothing runs there', async () => {
  const [localNode, other] = ['http://127.0.0.1:8820', 'https://node.example'];
  for (const [code, expected] of [
    ['TIMEOUT', [other, localNode]],
    ['ECONNREFUSED', [other]],
  ] as const) {
    const http = { request: () => Promise.reject(new AppError('', { code })) };
    const needs = { http, localNode, isLocalNodeGuessed: true, named: () => [], ownUrl: '', now: Date.now };
    const requests = createNodeRequests(needs);
    await assert.rejects(requests.ask(localNode, { path: '/', timeoutMs: 1 }));
    assert.deepEqual(requests.inOrder([localNode, other]), expected, code);
  }
});

test('a chunk for a busy node may wait for minutes, but not for one that is gone', async () => {
  const [gone, busy] = ['https://gone.example', 'https://busy.example'];
  let waitedMs = 0;
  const http = {
    async request({ url, timeoutMs }: HttpRequest) {
      const answersMs = String(url).endsWith('/put') ? 150_000 : 0;
      const takesMs = String(url).startsWith(gone) ? Number.POSITIVE_INFINITY : answersMs;
      waitedMs += Math.min(takesMs, timeoutMs);
      if (takesMs > timeoutMs) throw new AppError('', { code: 'TIMEOUT' });
      return { status: 200, headers: {}, body: Buffer.from(busy) };
    },
  };
  const chunks = chunksOver(http);
  const options = { nodes: [gone, busy], owner: '', timeoutMs: 180_000, nobody: '' };
  const taken = await chunks.put(new Uint8Array(9), { ...options, read: ({ body }) => String(body) });
  assert.equal(taken, busy);
  assert.ok(waitedMs < 170_000, `${waitedMs} ms`);
});

for (const [who, keepers, pauseMs, isWhole] of [
  ['a named node may be slow', ['https://node.example'], 5000, true],
  ['a named node may not stand still', ['https://node.example'], 25_000, false],
  ['a stranger may not be slow', [], 5000, false],
] as const) {
  test(`chunks over a line that many share: ${who}`, async () => {
    const chunk = Buffer.from('a chunk');
    const id = chunkIdOf(chunk);
    const http = {
      async request({ url, timeoutMs, idleMs = timeoutMs }: HttpRequest) {
        const isChunk = !String(url).endsWith('/stat');
        if (isChunk && (timeoutMs < 250_000 || idleMs < pauseMs)) throw new AppError('', { code: 'TIMEOUT' });
        return { status: 200, headers: {}, body: chunk };
      },
    };
    const chunks = chunksOver(http, keepers);
    const options = { nodes: ['https://node.example'], timeoutMs: 20_000 };
    const read = () => true;
    const stored = chunks.put(new Uint8Array(2 * MIB), { ...options, owner: '', nobody: '', read });
    const outcomes = await Promise.allSettled([stored, chunks.get(id, options)]);
    assert.deepEqual(
      outcomes.map(({ status }) => status === 'fulfilled'),
      [isWhole, isWhole],
    );
  });
}
