/*
 * Checks how the client reads a sign-in code and what it sends and shows for logins to websites. A
 * table covers the codes. The other tests replace _post and _get on the client, so requests are
 * recorded and answers made up without a network.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { TarveskClient } from '@tarvesk/client/inside';

/**
 * Three times eight characters, 24 in all, mixing cases, an underscore and a hyphen. The parser
 * must keep them as they are.
 */
const ID = 'abc_DEF-'.repeat(3);

// Outer spaces and the case of prefix and host don't matter. Refused are an id of 7 characters, a
// nonce of 3 where 4 pass, a fifth part, and a missing prefix.
for (const [text, expected] of [
  [` TARVESK-login:Id.Example:8443:${ID}:n-_4\n`, { provider: 'id.example:8443', reqId: ID, nonce: 'n-_4' }],
  [`tarvesk-login:id.example:${ID}:nonce`, { provider: 'id.example', reqId: ID, nonce: 'nonce' }],
  ['tarvesk-login:id.example:1234567:nonce', null],
  [`tarvesk-login:id.example:${ID}:abc`, null],
  [`tarvesk-login:id.example:${ID}:nonce:more`, null],
  [`id.example:${ID}:nonce`, null],
  [undefined, null],
] as const) {
  test(`login code ${JSON.stringify(text)}`, () =>
    assert.deepEqual(TarveskClient.parseLoginQr(text), expected));
}

test('an answer without options allows nothing, and the operation named by the host counts', async () => {
  const client = new TarveskClient({ name: 'Анна', userId: 'anna:x.org', baseUrl: 'http://x' });
  const sent: object[] = [];
  client._post = async (_path, body) => {
    sent.push(body);
    return {};
  };
  client._get = async () => ({});
  await client.oauthAnswer('id.example', ID);
  await client.oauthSites();
  // The details name list, but the first argument wins and revoke is sent.
  await client.oauthGrants('revoke', { op: 'list', client_id: 'tk_1' });
  assert.deepEqual(sent, [
    { provider: 'id.example', reqId: ID, allow: false, choice: 0, profile: false, remember: false },
    { op: 'list' },
    { op: 'revoke', client_id: 'tk_1' },
  ]);
  // The stub answers with an empty object, and missing lists come out as empty ones.
  assert.deepEqual([await client.oauthPending(), await client.adminOauthSites()], [[], []]);
});

test('a website has a domain, and no other words in its place', async () => {
  const client = new TarveskClient({ name: 'Анна', userId: 'anna:x.org', baseUrl: 'http://x' });
  // The second entry has spaces and a line break, which no domain has. Its login stays in the
  // list, but the text is replaced by an empty one.
  const domains = ['shop_1.example.org', 'Your account ends today.\nTo keep it, write to help:x.org'];
  client._get = async () => ({ pending: domains.map((domain) => ({ client: { domain } })) });
  const shown = (await client.oauthPending()).map((login) => login.client.domain);
  assert.deepEqual(shown, ['shop_1.example.org', '']);
});
