/** Signing in to websites with this account, and the websites that its user has registered. */
import { CLIENT } from '@tarvesk/wire';
import { isRecord, type Json, list } from '../../util/read.ts';
import type { Client } from '../types/client.ts';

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
  oauthPending(): Promise<Json[]>;
  /** A login takes one answer. A wrong number ends it as well. */
  oauthAnswer(provider: string, reqId: string, answer?: LoginAnswer): Promise<Json>;
  /** Takes the login of a scanned page for this user, who then answers it like any other. */
  oauthQr(provider: string, reqId: string, nonce: string): Promise<Json>;
  /** "list", "create", "delete" or "rotate"; any other `op` changes a website. */
  oauthSites(op?: string, args?: Json): Promise<Json>;
  /** "list" or "revoke": what the user has given to websites. */
  oauthGrants(op?: string, args?: Json): Promise<Json>;
  adminOauthSites(): Promise<Json[]>;
  adminOauthBlock(clientId: string, blocked: boolean): Promise<Json>;
}

const OAUTH = `${CLIENT}oauth/`;

export const siteSignIn = (c: Pick<Client, '_get' | '_post'>): SiteSignInMembers => ({
  oauthPending: async () => list((await c._get(`${OAUTH}pending`)).pending).filter(isRecord),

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

  adminOauthSites: async () => list((await c._get(`${CLIENT}admin/oauth-sites`)).sites).filter(isRecord),
  adminOauthBlock: (client_id, blocked) => c._post(`${CLIENT}admin/oauth-block`, { client_id, blocked }),
});
