/*
 * Checks which address `createClientIp` takes for the caller's, from the socket's remote address,
 * the headers and a list of trusted proxies.
 */
import assert from 'node:assert/strict';
import type { IncomingMessage } from 'node:http';
import { test } from 'node:test';
import { createClientIp } from '../src/index.ts';

test("the client's address: headers count from a trusted proxy only, and IPv4 is written as such", () => {
  for (const [remoteAddress, headers, expected, onlyHeader] of [
    ['::ffff:10.0.0.2', { 'x-real-ip': '1.1.1.1' }, '10.0.0.2'],
    ['::ffff:10.0.0.1', { 'x-real-ip': '1.1.1.1', 'x-forwarded-for': '2.2.2.2' }, '1.1.1.1'],
    ['10.0.0.1', { 'x-forwarded-for': ' 2.2.2.2 , 3.3.3.3' }, '3.3.3.3'],
    ['10.0.0.1', { 'x-forwarded-for': '2.2.2.2, 3.3.3.3, 10.0.0.1' }, '3.3.3.3'],
    ['10.0.0.1', { 'cf-connecting-ip': '6.6.6.6', 'x-real-ip': '1.1.1.1' }, '1.1.1.1', 'X-Real-IP'],
    ['10.0.0.1', { 'cf-connecting-ip': '6.6.6.6' }, '10.0.0.1', 'X-Real-IP'],
    ['10.0.0.1', { 'cf-connecting-ip': '6.6.6.6', 'x-forwarded-for': '2.2.2.2' }, '2.2.2.2', 'X-Real-IP'],
    ['10.0.0.1', {}, '10.0.0.1'],
    [undefined, {}, ''],
  ] as const) {
    // Header names are in lower case, as Node delivers them, though `onlyHeader` is written
    // `X-Real-IP`.
    const request = { socket: { remoteAddress }, headers } as unknown as IncomingMessage;
    assert.equal(createClientIp(['10.0.0.1'], onlyHeader)(request), expected);
  }
  const request = { socket: { remoteAddress: '::1' }, headers: { 'x-real-ip': '1.1.1.1' } };
  assert.equal(createClientIp(['127.0.0.1'])(request as unknown as IncomingMessage), '1.1.1.1');
});
