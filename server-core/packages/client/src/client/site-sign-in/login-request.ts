/** Reads a request to sign in to a website, which the user has to confirm. */
import { type Fields, fieldsOf, listOf, numberOr, textOr, textsOf } from '@tarvesk/wire';

export interface LoginRequest {
  provider: string;
  reqId: string;
  /** The website. It can choose any name, so show its domain larger. */
  client: { domain: string; name: string; logo: string | null; [field: string]: unknown };
  scopes: string[];
  /** Numbers to choose from. The user picks the one that the website shows. */
  options: number[];
  expiresAt: number;
  /** True when the user has scanned the QR code of the login page. Then there is only one number. */
  qr: boolean;
}

export function readLogin({ provider, reqId, client, scopes, options, expiresAt, qr }: Fields): LoginRequest {
  const site = fieldsOf(client);
  // Any homeserver can send such a request, and the user is shown the website's domain. So a text that is no domain is
  // dropped.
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
