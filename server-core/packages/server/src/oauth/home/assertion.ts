/** A signed statement that a user of this server agreed to a login. Websites can check it. */
import type { OAuthNeeds } from '../needs.ts';
import type { Pending } from '../records.ts';
import { b64u } from '../secrets.ts';

const PATH = '/oauth/home-assertion';

export function homeAssertion(
  { federation, now }: Pick<OAuthNeeds, 'federation' | 'now'>,
  user: string,
  { provider, reqId, client }: Pending,
): string {
  const statement = {
    sub: user,
    client_id: client.client_id,
    nonce: reqId,
    iat: Math.floor(now() / 1000),
  };
  return b64u(JSON.stringify(federation.signFed(provider, PATH, statement)));
}
