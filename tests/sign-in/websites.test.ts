import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { hexToBytes, utf8 } from '@tarvesk/crypto/bytes';
import { canonicalJson } from '@tarvesk/crypto/canonical-json';
import { ed25519Verify, sha256 } from '@tarvesk/crypto/primitives';
import { openSqlite } from '@tarvesk/platform';
import { createRemoteJWKSet, jwtVerify } from 'jose';
import * as oidc from 'openid-client';
import { clientDevice } from '../client-device.ts';
import { eventually, type Json, type User } from '../homeserver-process.ts';
import { agree, signInNetwork, typeAddress, visit } from './network.ts';

const BACK = 'http://localhost:1/back';
const SCOPE = 'openid profile offline_access';

const decode = (assertion: unknown): Json =>
  JSON.parse(Buffer.from(String(assertion), 'base64url').toString());

/** Whether the user's homeserver itself has signed the statement. A website that doesn't trust the provider can test that. */
async function isFromHome(
  { _fsig, ...statement }: Json,
  homeBase: string,
  provider: string,
): Promise<boolean> {
  const discovery = await (await fetch(`${homeBase}/.well-known/tarvesk/server`)).json();
  const hash = Buffer.from(sha256(utf8(canonicalJson(statement)))).toString('hex');
  const { o, ts, n, s } = _fsig as Record<string, string>;
  const text = ['tarvesk-fed-v1', o, provider, '/oauth/home-assertion', ts, n, hash].join('|');
  const { keys } = discovery as { keys: { ed: string } };
  return ed25519Verify(hexToBytes(keys.ed), utf8(text), hexToBytes(s ?? ''));
}

test('an independent library signs people of two homeservers in to a public and a confidential site', async (t) => {
  const { issuer, provider, home, near, far } = await signInNetwork(t);
  const jwks = createRemoteJWKSet(new URL(`${issuer}/oauth/jwks`));

  for (const [owner, user, isPublic] of [
    [near, far, true],
    [far, near, false],
    [far, far, false],
  ] as const) {
    await user.call('profile', { displayName: 'Анна', avatar: { mime: 'image/png', data: 'AAAA' } });
    const site = await owner.call('oauth/sites', {
      op: 'create',
      name: 'Shop',
      domain: 'https://Shop.example/',
      redirect_uris: [BACK],
      public: isPublic,
    });
    assert.equal(site.owner, owner.userId);
    const config = await oidc.discovery(
      new URL(issuer),
      String(site.client_id),
      undefined,
      isPublic ? oidc.None() : oidc.ClientSecretBasic(String(site.client_secret)),
      { execute: [oidc.allowInsecureRequests] },
    );

    const pkceCodeVerifier = oidc.randomPKCECodeVerifier();
    const [expectedState, expectedNonce] = [oidc.randomState(), oidc.randomNonce()];
    const address = oidc.buildAuthorizationUrl(config, {
      redirect_uri: BACK,
      scope: SCOPE,
      state: expectedState,
      nonce: expectedNonce,
      code_challenge: await oidc.calculatePKCECodeChallenge(pkceCodeVerifier),
      code_challenge_method: 'S256',
    });
    const returned = await visit(issuer, address, user);
    const checks = { pkceCodeVerifier, expectedState, expectedNonce };
    const tokens = await oidc.authorizationCodeGrant(config, returned, checks);
    const claims = tokens.claims();
    // The claims have no picture: websites keep them in a cookie, where none fits.
    assert.deepEqual([claims?.sub, claims?.name, claims?.picture], [user.userId, 'Анна', undefined]);
    await jwtVerify(tokens.id_token ?? '', jwks, { issuer, audience: String(site.client_id) });
    await assert.rejects(oidc.authorizationCodeGrant(config, returned, checks), { error: 'invalid_grant' });

    const homeBase = user === near ? issuer : home.base;
    const statement = decode(claims?.home_assertion);
    assert.deepEqual([statement.sub, statement.client_id], [user.userId, site.client_id]);
    assert.ok(await isFromHome(statement, homeBase, provider.domain));
    // The provider can't sign a lie about who has agreed, or to which website.
    for (const lie of [{ sub: `${owner.userId}x` }, { client_id: 'tk_other' }]) {
      assert.ok(!(await isFromHome({ ...statement, ...lie }, homeBase, provider.domain)));
    }

    const info = await oidc.fetchUserInfo(config, tokens.access_token, user.userId);
    assert.equal(info.preferred_username, user.userId.split(':')[0]);
    assert.equal(info.picture, 'data:image/png;base64,AAAA');
    const renewed = await oidc.refreshTokenGrant(config, tokens.refresh_token ?? '');
    await assert.rejects(oidc.refreshTokenGrant(config, tokens.refresh_token ?? ''), {
      error: 'invalid_grant',
    });
    const later = await oidc.fetchUserInfo(config, renewed.access_token, user.userId);
    assert.equal(later.picture, info.picture);
    const store = openSqlite(join(provider.folder, 'store.sqlite'), { readOnly: true });
    const kept = store.prepare(`SELECT data FROM oauth WHERE kind = 'rtok'`).all();
    store.close();
    // The stored logins hold no picture either, since they are kept for ever.
    assert.ok(kept.length > 0 && kept.every(({ data }) => !String(data).includes('image/png')));
    await oidc.tokenRevocation(config, renewed.access_token);
    await assert.rejects(oidc.fetchUserInfo(config, renewed.access_token, user.userId));

    const { grants } = await user.call('oauth/grants', {});
    assert.equal((grants as Json[])[0]?.client_id, site.client_id);
    await user.call('oauth/grants', { op: 'revoke', client_id: site.client_id });
    await assert.rejects(oidc.refreshTokenGrant(config, renewed.refresh_token ?? ''));
    await assert.rejects(oidc.fetchUserInfo(config, tokens.access_token, user.userId));

    const end = oidc.buildEndSessionUrl(config, { post_logout_redirect_uri: 'http://localhost:1/bye' });
    const left = await fetch(end, { redirect: 'manual' });
    assert.deepEqual([left.status, left.headers.get('location')], [302, 'http://localhost:1/bye']);
  }
});

test('who is thrown out of an account, and whose account has ended, is signed out of the websites, too', async (t) => {
  const { issuer, provider, home } = await signInNetwork(t);
  for (const server of [provider, home]) {
    const [oldAuthKey, newAuthKey] = ['a'.repeat(64), 'b'.repeat(64)];
    const owner = await server.enter('register', 'owner', { authKey: oldAuthKey });
    const site = await owner.call('oauth/sites', {
      op: 'create',
      name: 'Shop',
      domain: 'a.example',
      redirect_uris: [BACK],
    });
    const client = { client_id: String(site.client_id), client_secret: String(site.client_secret) };
    const query = { client_id: client.client_id, redirect_uri: BACK, response_type: 'code', scope: SCOPE };
    const address = new URL(`${issuer}/oauth/authorize?${new URLSearchParams(query)}`);
    const exchange = async (form: Record<string, string>): Promise<Json> => {
      const body = new URLSearchParams({ ...client, ...form });
      return (await fetch(`${issuer}/oauth/token`, { method: 'POST', body })).json();
    };
    const enter = async (user: User): Promise<Json> => {
      const code = (await visit(issuer, address, user)).searchParams.get('code') ?? '';
      return exchange({ grant_type: 'authorization_code', code, redirect_uri: BACK });
    };
    const isIn = async (tokens: Json) => {
      const headers = { authorization: `Bearer ${tokens.access_token}` };
      return (await fetch(`${issuer}/oauth/userinfo`, { headers })).ok;
    };
    const thief = await server.enter('login', 'owner', { authKey: oldAuthKey });
    const tokens = await enter(thief);
    assert.ok(await isIn(tokens));
    const leave = await agree(issuer, address, thief);
    await owner.call('change-password', { oldAuthKey, newAuthKey, revokeOthers: true });
    await eventually(
      () => isIn(tokens),
      (still) => !still,
    );
    const refresh = { grant_type: 'refresh_token', refresh_token: String(tokens.refresh_token) };
    assert.equal((await exchange(refresh)).error, 'invalid_grant');
    await assert.rejects(leave(), 'nor is he when his browser comes late');
    assert.equal(((await owner.call('oauth/grants', {})).grants as Json[]).length, 1, 'he sees where it was');

    const last = await enter(owner);
    assert.ok(await isIn(last));
    const root = await server.register('root');
    await root.call('admin/delete-user', { userId: owner.userId });
    await eventually(
      () => isIn(last),
      (still) => !still,
    );
  }
});

test('the client library shows a login as it comes and answers it', async (t) => {
  const { issuer, home } = await signInNetwork(t);
  const { client, events } = await clientDevice(t, {
    userId: `anna:${home.domain}`,
    deviceId: 'phone',
    baseUrl: home.base,
  });
  const site = await client.oauthSites('create', { name: 'Shop', domain: 'localhost', redirect_uris: BACK });
  const query = { client_id: String(site.client_id), redirect_uri: BACK, response_type: 'code' };
  const address = new URL(`${issuer}/oauth/authorize?${new URLSearchParams(query)}`);
  const { num, leave } = await typeAddress(issuer, address, client.userId);
  const login = await eventually(
    async () => events.find((event) => event.kind === 'oauth-login'),
    (event) => event,
  );
  assert.ok(login);
  assert.ok(login.options.includes(num));
  assert.deepEqual((await client.oauthPending())[0]?.reqId, login.reqId);
  await client.oauthAnswer(login.provider ?? '', login.reqId ?? '', { allow: true, choice: num });
  assert.ok((await leave()).searchParams.get('code'));
});
