/** Reads a website's question whether a login is this user's own. */
import { type Fields, fieldsOf, listOf, numberOr, textOr, textsOf } from '@tarvesk/wire';

export interface LoginRequest {
  provider: string;
  reqId: string;
  /** The site. Its name may be any text: show the domain larger. */
  client: { domain: string; name: string; logo: string | null; [field: string]: unknown };
  scopes: string[];
  /** Numbers to choose from. The user picks the one that the website shows. */
  options: number[];
  expiresAt: number;
  /** True for a login that `oauthQr` has taken. It has only one number. */
  qr: boolean;
}

export function readLogin({ provider, reqId, client, scopes, options, expiresAt, qr }: Fields): LoginRequest {
  const site = fieldsOf(client);
  // Any homeserver can send such a question, and hosts show the domain to the user. So it may only look like a domain.
  const [domain = ''] = /^[\w.-]+$/.exec(textOr(site.domain, '')) ?? [];
  return {
    provider: textOr(provider, ''),
    reqId: textOr(reqId, ''),
    client: {
      ...site,
      domain,
      name: textOr(site.name, ''),
      logo: textOr(site.logo, null),
    },
    scopes: textsOf(scopes),
    options: listOf(options).filter((number) => typeof number === 'number'),
    expiresAt: numberOr(expiresAt, 0),
    qr: Boolean(qr),
  };
}
