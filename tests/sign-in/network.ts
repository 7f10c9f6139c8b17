/** A sign-in provider, a homeserver beside it, and people of both who sign in to websites. */
import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import { type HomeserverProcess, homeserverProcess, type Json, type User } from '../homeserver-process.ts';
import { freePorts } from '../ports.ts';

const PROVIDER = 'id.test';
const HOME = 'home.test';

export interface Pending {
  provider: string;
  reqId: string;
  client: Json;
  options: number[];
}

export interface Network {
  /** The provider's web address. */
  issuer: string;
  provider: HomeserverProcess;
  home: HomeserverProcess;
  /** A user of the provider's own server, and one of the other. */
  near: User;
  far: User;
}

export async function signInNetwork(t: TestContext): Promise<Network> {
  const [providerPort = 0, homePort = 0] = await freePorts(2);
  const issuer = `http://127.0.0.1:${providerPort}`;
  const env = {
    TARVESK_OAUTH_PROVIDER_DOMAIN: PROVIDER,
    TARVESK_RESOLVER: JSON.stringify({ [PROVIDER]: issuer, [HOME]: `http://127.0.0.1:${homePort}` }),
  };
  const provider = homeserverProcess(t, PROVIDER, {
    ...env,
    TARVESK_OAUTH_PROVIDER: 'true',
    TARVESK_OAUTH_ISSUER: issuer,
  });
  const home = homeserverProcess(t, HOME, env);
  await Promise.all([provider.start(providerPort), home.start(homePort)]);
  const [near, far] = await Promise.all([provider.register('near'), home.register('far')]);
  return { issuer, provider, home, near, far };
}

/** What the user's app shows: the one request that waits. */
export async function pendingOf(user: User): Promise<Pending> {
  const { pending } = await user.call('oauth/pending');
  const [request, ...others] = pending as Pending[];
  assert.ok(request && others.length === 0);
  return request;
}

export const answer = (user: User, { provider, reqId }: Pending, choice: unknown): Promise<Json> =>
  user.call('oauth/answer', { provider, reqId, allow: true, choice, profile: true });

/** Signs in as a person would whose browser runs no script; returns where the browser is sent. */
export async function visit(issuer: string, address: URL, user: User): Promise<URL> {
  const page = await (await fetch(address)).text();
  const req = /data-request="([\w-]{24})"/.exec(page)?.[1];
  const start = await fetch(`${issuer}/oauth/authorize/start`, {
    method: 'POST',
    body: JSON.stringify({ req, user: user.userId.replace(':', '@') }),
  });
  const { num } = (await start.json()) as Json;
  await answer(user, await pendingOf(user), num);
  const status = await fetch(`${issuer}/oauth/authorize/status?req=${req}`);
  const { redirect } = (await status.json()) as Json;
  return new URL(String(redirect));
}
