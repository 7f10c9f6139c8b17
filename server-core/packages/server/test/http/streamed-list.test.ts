/*
 * Checks how writeList sends a JSON list of already serialised items through a response stream.
 * The tests build a request around a plain stream and vary its reader: one that collects all, one
 * that keeps up, one that takes nothing, one that leaves. From the bytes, headers and destroyed
 * flags they read off compression, the turns asked for and the limit on waiting bytes. The limit
 * lives in the shared memory object, so the test that lowers it has to put it back.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { PassThrough, Writable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { test } from 'node:test';
import { gunzipSync } from 'node:zlib';
import { memory } from '@tarvesk/basics/memory';
import { PORTION_BYTES, writeList } from '../../src/http/streamed-list.ts';

/**
 * The headers are empty and a turn comes at once unless a test passes its own.
 */
const requestOf = (res: Writable, headers: object = {}, turn = async () => {}) => ({
  req: { headers } as IncomingMessage,
  res: res as unknown as ServerResponse,
  userId: 'ann:x.org',
  untilSafe: async () => {},
  turn,
});

test('a list is compressed for whoever reads that, unless it is short', async (t) => {
  // On a slow machine a short list would come in two portions, and be compressed.
  t.mock.method(performance, 'now', () => 0);
  for (const [encodings, length, isPacked] of [
    ['gzip, deflate, br', 1000, true],
    ['gzip, deflate, br', 10, false],
    ['identity', 1000, false],
  ] as const) {
    const headers = new Map<string, string>();
    const res = Object.assign(new PassThrough(), { setHeader: headers.set.bind(headers) });
    // Reading starts before the write, so that a full stream can't hold writeList up.
    const body = buffer(res);
    const items = Array(length).fill('"item"');
    await writeList(requestOf(res, { 'accept-encoding': encodings }), 'list', items, { more: true });
    assert.equal(headers.get('content-encoding'), isPacked ? 'gzip' : undefined);
    const text = isPacked ? gunzipSync(await body) : await body;
    assert.deepEqual(JSON.parse(String(text)), { list: Array(length).fill('item'), more: true });
  }
});

test('a long list asks for a turn before each portion, also when its reader is fast', async () => {
  const res = Object.assign(new PassThrough(), { setHeader() {} });
  let bytes = 0;
  res.on('data', (chunk: Buffer) => {
    bytes += chunk.length;
  });
  // An item is two quotes longer than a portion, so twenty items need at least twenty portions.
  const items = Array(20).fill(JSON.stringify('x'.repeat(PORTION_BYTES)));
  let turns = 0;
  const turn = async () => void turns++;
  await writeList(requestOf(res, {}, turn), 'list', items);
  assert.ok(bytes > 20 * PORTION_BYTES);
  assert.ok(turns >= 20, `${turns} turns`);
});

test('whoever reads none of many lists loses the first of them', async (t) => {
  const { room } = memory;
  memory.room = 1e6;
  t.after(() => {
    memory.room = room;
  });
  // This write never calls back, so the stream never drains.
  const lists = Array.from({ length: 5 }, () =>
    Object.assign(new Writable({ write() {} }), { setHeader() {} }),
  );
  // Five lists of 400,000 bytes make 2,000,000 against a room of 1,000,000. With three gone, the
  // 800,000 bytes of the other two fit.
  const writing = lists.map((res) => writeList(requestOf(res), 'list', ['1'.repeat(4e5)]));
  await Promise.allSettled(writing.slice(0, 3));
  assert.deepEqual(
    lists.map((res) => res.destroyed),
    [true, true, true, false, false],
  );
});

test('whoever leaves in line for a turn holds nothing of his list until it comes', async () => {
  const res = Object.assign(new PassThrough(), { setHeader() {} });
  res.resume();
  const asked = Promise.withResolvers<void>();
  const request = requestOf(res, {}, () => {
    asked.resolve();
    // This turn never comes, so nothing but the destroyed response can end the write.
    return new Promise(() => {});
  });
  const writing = writeList(request, 'list', [`"${'x'.repeat(PORTION_BYTES)}"`, '1']);
  await asked.promise;
  res.destroy();
  await assert.rejects(writing);
});
