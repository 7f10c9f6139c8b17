/** Tells a site about the user whose access token it shows. */
import { Reply, type RouteRequest } from '../../http/route.ts';
import type { Tables } from '../records.ts';
import { sha } from '../secrets.ts';
import { profileClaims, userClaims } from './tokens.ts';

export function userinfo({ token }: RouteRequest, { accessTokens }: Tables, now: number): Reply | object {
  const login = token ? accessTokens.get(sha(token)) : null;
  if (!login || now >= login.exp) {
    const challenge = { 'www-authenticate': 'Bearer error="invalid_token"' };
    return new Reply(401, { error: 'invalid_token' }, challenge);
  }
  return { sub: login.user, ...userClaims(login.user), ...profileClaims(login.profile) };
}
