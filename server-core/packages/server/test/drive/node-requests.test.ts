import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AppError } from '@tarvesk/basics';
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
