import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AppError } from '@tarvesk/basics';
import type { HttpRequest } from '@tarvesk/platform';
import { createFleetChunks } from '../../src/drive-directory/chunks.ts';
import { createNodeRequests } from '../../src/drive-directory/node-requests.ts';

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
  const needs = {
    http,
    localNode: '',
    isLocalNodeGuessed: false,
    named: () => [],
    ownUrl: '',
    now: Date.now,
  };
  const chunks = createFleetChunks(createNodeRequests(needs));
  const options = { nodes: [gone, busy], owner: '', timeoutMs: 180_000, nobody: '' };
  const taken = await chunks.put(new Uint8Array(9), { ...options, read: ({ body }) => String(body) });
  assert.equal(taken, busy);
  assert.ok(waitedMs < 170_000, `${waitedMs} ms`);
});
