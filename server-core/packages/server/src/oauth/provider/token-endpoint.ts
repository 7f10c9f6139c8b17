/** A site exchanges a code, or an old refresh token, for new tokens. */
import { textEqual } from '@tarvesk/crypto/bytes';
import { Reply, type RouteRequest } from '../../http/route.ts';
import type { OAuthParts } from '../needs.ts';
import type { Site } from '../records.ts';
import { b64u, sha, sha256 } from '../secrets.ts';
import { type Caller, clientAuth } from './client-auth.ts';
import { type Form, readForm } from './form.ts';
import { grantId } from './grants.ts';
import type { TokenFor } from './tokens.ts';

/** The answer holds tokens: neither a browser nor a proxy may keep it. */
const NOT_KEPT = { 'cache-control': 'no-store', pragma: 'no-cache' };
const CHALLENGE = { 'www-authenticate': 'Basic realm="oauth"' };

const oauthError = (status: number, error: string, description?: string): Reply =>
  new Reply(status, description ? { error, error_description: description } : { error }, {
    ...NOT_KEPT,
    ...(status === 401 && CHALLENGE),
  });

const invalidGrant = (description?: string): Reply => oauthError(400, 'invalid_grant', description);

const algOf = ({ alg }: Site) => (alg === 'ES256' ? 'ES256' : 'RS256');

export function createTokenEndpoint({ tables, tokenFor, now }: OAuthParts & { tokenFor: TokenFor }) {
  const tokens: (...login: Parameters<TokenFor>) => Reply = (...login) =>
    new Reply(200, tokenFor(...login), NOT_KEPT);

  function redeemCode({ id, site }: Caller, form: Form): Reply {
    const name = form.code ?? '';
    const code = tables.codes.get(name);
    // The code is removed before it is checked. A thief gets one try, and the site notices when its own one fails.
    tables.codes.remove(name);
    if (!code || code.client_id !== id || now() >= code.exp) {
      return invalidGrant('Код неверный, устарел или уже использован');
    }
    if (form.redirect_uri !== code.redirect_uri) return invalidGrant('redirect_uri не совпадает');
    if (code.cc && !textEqual(b64u(sha256(form.code_verifier ?? '')), code.cc)) {
      return invalidGrant('PKCE: неверный code_verifier');
    }
    if (!code.cc && !site.secretHash) return invalidGrant('Нужен PKCE');
    return tokens({ ...code, clientId: id, alg: algOf(site) });
  }

  /** Gives new tokens for a refresh token. Accounts that have ended have none, so the account isn't looked up. */
  function refresh({ id, site }: Caller, form: Form): Reply {
    const name = sha(form.refresh_token ?? '');
    const token = tables.refreshTokens.get(name);
    const user = token?._owner;
    if (!token || !user || token.client_id !== id) return invalidGrant();
    tables.refreshTokens.remove(name);
    const { scope } = token;
    // Refresh tokens of earlier releases hold the picture themselves.
    const picture = token.profile?.picture ?? tables.grants.get(grantId(user, id))?.picture ?? null;
    const profile = token.profile && { ...token.profile, picture };
    return tokens({ user, clientId: id, scope, profile, alg: algOf(site) });
  }

  return async (request: RouteRequest): Promise<Reply> => {
    const form = await readForm(request);
    const caller = clientAuth(request.req, form, tables);
    if ('refused' in caller) return oauthError(401, 'invalid_client', caller.refused);
    if (form.grant_type === 'authorization_code') return redeemCode(caller, form);
    if (form.grant_type === 'refresh_token') return refresh(caller, form);
    return oauthError(400, 'unsupported_grant_type');
  };
}
