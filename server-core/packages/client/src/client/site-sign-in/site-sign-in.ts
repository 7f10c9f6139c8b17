/** Signing in to websites with this account, and the websites that its user has registered. */
import { CLIENT, type Fields, isFields, listOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import { type LoginRequest, readLogin } from './login-request.ts';

export interface LoginAnswer {
  allow?: boolean;
  /** The number that the website shows, as the user picked it. */
  choice?: number;
  /** Lets the website see the user's name and picture. */
  profile?: boolean;
  remember?: boolean;
}

/** Failures are the homeserver's or the provider's own, as `RequestError`. */
export interface SiteSignInMembers {
  /** The logins that wait for an answer: what `oauth-login` events told, for an app that was closed meanwhile. */
  oauthPending(): Promise<LoginRequest[]>;
  /** A login takes one answer. A wrong number ends it as well. */
  oauthAnswer(provider: string, reqId: string, answer?: LoginAnswer): Promise<Fields>;
  /** Takes the login of a scanned page for this user, who then answers it like any other. */
  oauthQr(provider: string, reqId: string, nonce: string): Promise<Fields>;
  /** "list", "create", "delete" or "rotate"; any other `op` changes a website. */
  oauthSites(op?: string, args?: Fields): Promise<Fields>;
  /** "list" or "revoke": what the user has given to websites. */
  oauthGrants(op?: string, args?: Fields): Promise<Fields>;
  adminOauthSites(): Promise<Fields[]>;
  adminOauthBlock(clientId: string, blocked: boolean): Promise<Fields>;
}

const OAUTH = `${CLIENT}oauth/`;

export const siteSignIn = (c: Client): SiteSignInMembers => ({
  oauthPending: async () =>
    listOf((await c._get(`${OAUTH}pending`)).pending)
      .filter(isFields)
      .map(readLogin),

  oauthAnswer: (provider, reqId, { allow, choice, profile, remember } = {}) =>
    c._post(`${OAUTH}answer`, {
      provider,
      reqId,
      allow: Boolean(allow),
      choice: Number(choice) || 0,
      profile: Boolean(profile),
      remember: Boolean(remember),
    }),

  oauthQr: (provider, reqId, nonce) => c._post(`${OAUTH}qr`, { provider, reqId, nonce }),
  oauthSites: (op = 'list', args = {}) => c._post(`${OAUTH}sites`, { ...args, op }),
  oauthGrants: (op = 'list', args = {}) => c._post(`${OAUTH}grants`, { ...args, op }),

  adminOauthSites: async () => listOf((await c._get(`${CLIENT}admin/oauth-sites`)).sites).filter(isFields),
  adminOauthBlock: (client_id, blocked) => c._post(`${CLIENT}admin/oauth-block`, { client_id, blocked }),
});
