/*
 * Checks which requests from web pages the handler answers and which it refuses with 403. Each row
 * becomes a POST that goes straight to `take`, so no port is opened. Besides the status, a test
 * looks at `asked`, where `admit` notes every address it is called with. The tests share that
 * list, so each empties it first.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createHandler, ServiceRequest } from '../src/index.ts';

const asked: string[] = [];
const { take } = createHandler({
  routes: [
    { method: '*', path: '/', access: 'open', handle: () => ({}) },
    { method: '*', path: '/for-all', access: 'open', anyPage: true, handle: () => ({}) },
  ],
  request: (arrival) => new ServiceRequest(arrival),
  // Returning null lets the caller in, so a 403 in these tests comes from the check of the page
  // and not from here.
  admit({ address }) {
    asked.push(address);
    return null;
  },
  isOwnName: (name) => name === 'own.example',
});

const JSON_TYPE = 'application/json';
const FORM = 'application/x-www-form-urlencoded';
const HERE = 'localhost:8801';

for (const [name, isServed, host, origin, type, more] of [
  ['a program, whatever it names as the type', true, HERE, undefined, 'text/plain'],
  ['a page of another site, unasked', false, HERE, 'https://cats.example', 'text/plain;charset=UTF-8'],
  ['its form', false, HERE, 'https://cats.example', FORM],
  ['its upload', false, HERE, 'https://cats.example', 'multipart/form-data; boundary=x'],
  ['a request of it without a type', false, HERE, 'https://cats.example', undefined],
  ['a page that hides where it is from', false, HERE, 'null', 'text/plain'],
  ['a page of another program on this machine', false, HERE, 'http://localhost:3000', FORM],
  ['a form, sent to a route for all pages', true, HERE, 'https://cats.example', FORM, { url: '/for-all' }],
  ['an app from anywhere, as the library asks', true, HERE, 'https://app.example', JSON_TYPE],
  ['its files, with a login', true, HERE, 'https://app.example', undefined, { authorization: 'Bearer x' }],
  ['an own page', true, HERE, `http://${HERE}`, FORM],
  ['an own page by a name of the program', true, 'own.example:8801', 'http://own.example:8801', JSON_TYPE],
  ['a proxy with a certificate', true, 'chat.example', 'https://chat.example', JSON_TYPE],
  ['a proxy that keeps its name to itself', true, '127.0.0.1:8801', 'http://chat.example', JSON_TYPE],
  ['a name of the home network', true, 'otter.local:8801', 'http://otter.local:8801', JSON_TYPE],
  ['a name without a dot', true, 'otter:8801', 'http://otter:8801', JSON_TYPE],
  ['an address', true, '203.0.113.5:8801', 'http://203.0.113.5:8801', JSON_TYPE],
  ['an IPv6 address', true, '[2001:db8::5]:8801', 'http://[2001:db8::5]:8801', JSON_TYPE],
  ['a name that was made to lead here', false, 'cats.example:8801', 'http://cats.example:8801', JSON_TYPE],
  ['the same, hidden', false, 'cats.example:8801', 'null', JSON_TYPE],
  ['an app without an address, over TLS', true, 'chat.example', 'null', JSON_TYPE, { site: 'cross-site' }],
  [
    'the same, with a login that it made up',
    false,
    'cats.example:8801',
    'http://cats.example:8801',
    JSON_TYPE,
    { authorization: 'Bearer x' },
  ],
] as const) {
  test(`what a page may ask: ${name}`, async () => {
    asked.length = 0;
    const {
      url = '/',
      authorization,
      site,
    }: Partial<Record<'url' | 'authorization' | 'site', string>> = {
      ...more,
    };
    // A header without a value is left out altogether, as a real request would lack it.
    const headers = {
      host,
      ...(origin && { origin }),
      ...(type && { 'content-type': type }),
      ...(authorization && { authorization }),
      ...(site && { 'sec-fetch-site': site }),
    };
    const reply = await take({ method: 'POST', url, headers, from: 'test' });
    assert.equal(reply.status, isServed ? 200 : 403);
    // A refusal has to come before `admit` is called, so the list stays empty then. A served
    // request calls it exactly once.
    assert.equal(asked.length, isServed ? 1 : 0, 'nothing counts for the visitor of such a page');
  });
}
