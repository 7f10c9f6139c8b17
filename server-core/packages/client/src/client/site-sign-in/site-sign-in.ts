/** Signing in to websites with this account, and the websites that its user has registered. */
import { CLIENT, type Fields, isFields, listOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import { type LoginRequest, readLogin } from './login-request.ts';

export interface LoginAnswer {
  allow?: boolean;
  /** The number that the user has picked. It has to be the one that the website shows. */
  choice?: number;
  /** Whether the website may see the user's name and picture. */
  profile?: boolean;
  remember?: boolean;
}

/** Signing in to websites. Failures of the homeserver and of the sign-in provider are raised as `RequestError`. */
export interface SiteSignInMembers {
  /** Lists the logins that wait for the user's answer. A closed app has got no `oauth-login` events for them. */
  oauthPending(): Promise<LoginRequest[]>;
  /** Answers a login. Only the first answer counts, and a wrong number ends the login as well. */
  oauthAnswer(provider: string, reqId: string, answer?: LoginAnswer): Promise<Fields>;
  /** Claims the login of a page whose QR code the user has scanned. He then answers it like any other. */
  oauthQr(provider: string, reqId: string, nonce: string): Promise<Fields>;
  /**
   * Manages the websites that the user has registered. `op` is "list", "create", "delete" or "rotate"; any other one
   * changes a website.
   */
  oauthSites(op?: string, args?: Fields): Promise<Fields>;
  /** Lists or revokes what the user has allowed to websites. `op` is "list" or "revoke". */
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
