/** Makes the tokens that a site gets. */

import { localOf } from '@tarvesk/wire';
import { type PassedProfile, type Tables, wordsOf } from '../records.ts';
import { b64u, rnd, sha, sha256 } from '../secrets.ts';
import { grantId } from './grants.ts';
import { jwt } from './jwt.ts';
import type { Algorithm, SigningKeys } from './keys.ts';

export const ACCESS_TTL = 3600;
const IDT_TTL = 600;

interface Login {
  user: string;
  clientId: string;
  scope: string;
  profile: PassedProfile | null;
  alg: Algorithm;
  /** These three are set only for the first tokens of a login. */
  nonce?: string | null;
  assertion?: string | null;
  authTime?: number;
}

interface TokenNeeds {
  readonly tables: Tables;
  readonly keys: SigningKeys;
  readonly issuer: string;
  readonly now: () => number;
}

/** What a site learns of every user. */
export const userClaims = (user: string) => ({
  tarvesk_id: user,
  preferred_username: localOf(user),
});

export const profileClaims = (profile: PassedProfile | null) => ({
  ...(profile?.name && { name: profile.name }),
  ...(profile?.picture && { picture: profile.picture }),
});

export function createTokens({ tables, keys, issuer, now }: TokenNeeds) {
  function idToken(login: Login, accessToken: string): string {
    const { user, clientId, profile, alg, nonce, assertion } = login;
    const iat = Math.floor(now() / 1000);
    const claims = {
      iss: issuer,
      sub: user,
      aud: clientId,
      iat,
      exp: iat + IDT_TTL,
      auth_time: login.authTime ?? iat,
      ...userClaims(user),
      ...(nonce && { nonce }),
      // The ID token has no picture. Many sites keep it in a cookie, which would be too large, and fetch the picture by
      // the access token.
      ...profileClaims(profile && { ...profile, picture: null }),
      ...(assertion && { home_assertion: assertion }),
      at_hash: b64u(sha256(accessToken).subarray(0, 16)),
    };
    return jwt(claims, alg, keys);
  }

  /** Stores a refresh token. The picture is kept once, in the grant: sites leave a token behind at each login. */
  function keepRefreshToken(token: string, { user, clientId, scope, profile }: Login): void {
    const id = grantId(user, clientId);
    const grant = tables.grants.get(id);
    if (grant && profile && profile.picture !== (grant.picture ?? null))
      tables.grants.change(id, grant, { picture: profile.picture });
    const shared = { client_id: clientId, scope, profile: profile && { ...profile, picture: null } };
    tables.refreshTokens.put(sha(token), shared, user);
  }

  return function tokenFor(login: Login) {
    const { user, clientId, scope, profile } = login;
    const accessToken = rnd(32);
    const exp = now() + ACCESS_TTL * 1000;
    tables.accessTokens.put(sha(accessToken), { client_id: clientId, scope, profile, user, exp }, user);
    const refreshToken = wordsOf(scope).includes('offline_access') ? rnd(32) : undefined;
    if (refreshToken) keepRefreshToken(refreshToken, login);
    return {
      access_token: accessToken,
      token_type: 'Bearer',
      expires_in: ACCESS_TTL,
      id_token: idToken(login, accessToken),
      scope,
      ...(refreshToken && { refresh_token: refreshToken }),
    };
  };
}

export type TokenFor = ReturnType<typeof createTokens>;
