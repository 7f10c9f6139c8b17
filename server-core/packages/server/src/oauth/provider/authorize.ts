/** A site sends its visitor here to sign in. */
import { networkOf } from '@tarvesk/basics/address-block';
import type { RouteRequest, WRITTEN } from '../../http/route.ts';
import { OAUTH_REQ_TTL } from '../login-events.ts';
import type { OAuthParts } from '../needs.ts';
import { type Site, wordsOf } from '../records.ts';
import { rnd } from '../secrets.ts';
import { loginPage } from './login-page.ts';
import { errorPage, page, redirect } from './page.ts';
import { redirectWith, shownDomain } from './return-address.ts';
import { textsFor } from './texts.ts';

function scopeOf(asked: string | null): string {
  const scope = asked ?? '';
  return wordsOf(scope).includes('openid') ? scope : `openid ${scope}`.trim();
}

/** The OAuth error for a request that its site got wrong. */
function refusal(site: Site, query: URLSearchParams): [error: string, description: string] | null {
  const challenge = query.get('code_challenge');
  if (query.get('response_type') !== 'code') {
    return ['unsupported_response_type', 'Поддерживается только response_type=code'];
  }
  if (challenge && query.get('code_challenge_method') !== 'S256') {
    return ['invalid_request', 'PKCE: только S256'];
  }
  if (!challenge && !site.secretHash) {
    return ['invalid_request', 'Для сайта без секрета нужен PKCE (S256)'];
  }
  return null;
}

export function createAuthorize({ tables, providerDomain, paces, now }: OAuthParts) {
  return (request: RouteRequest): typeof WRITTEN => {
    const { address: caller, req, res, query } = request;
    const clientId = query.get('client_id') ?? '';
    const site = tables.sites.get(clientId);
    if (!site) return errorPage(request, 'unknownSite');
    // Nobody is sent on to a blocked site either, not even with an error.
    if (site.blocked) return errorPage(request, 'blocked', 403);
    // Nobody is sent to an address that the site has not registered, not even with an error.
    const address = query.get('redirect_uri') ?? '';
    if (!site.redirects.includes(address)) {
      return errorPage(request, 'wrongReturn');
    }
    const state = query.get('state') || null;
    const refused = refusal(site, query);
    if (refused) {
      const [error, description] = refused;
      return redirect(res, redirectWith(address, { error, error_description: description, state }));
    }
    if (!paces.mayVisit(networkOf(caller))) {
      return errorPage(request, 'tooMany', 429);
    }

    const [reqId, qrNonce, pageKey] = [rnd(18), rnd(9), rnd(18)];
    const challenge = query.get('code_challenge') || null;
    tables.requests.put(reqId, {
      client_id: clientId,
      redirect_uri: address,
      scope: scopeOf(query.get('scope')),
      state,
      nonce: query.get('nonce') || null,
      cc: challenge,
      ccm: challenge && 'S256',
      status: 'new',
      expiresAt: now() + OAUTH_REQ_TTL,
      qrNonce,
      pageKey,
    });
    const loginText = `tarvesk-login:${providerDomain}:${reqId}:${qrNonce}`;
    const texts = textsFor(req);
    const domain = shownDomain(address, site.domain);
    const inner = loginPage({ reqId, pageKey, site: { ...site, domain }, loginText, texts });
    return page(request, 200, texts.title, inner);
  };
}
