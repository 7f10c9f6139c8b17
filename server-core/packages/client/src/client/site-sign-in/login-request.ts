/** A website's question whether this is the user, as the homeserver hands it on. */
import { type Fields, fieldsOf, listOf, numberOr, textOr, textsOf } from '@tarvesk/wire';

export interface LoginRequest {
  provider: string;
  reqId: string;
  /** The site. Its name may be any text: show the domain larger. */
  client: { domain: string; name: string; logo: string | null; [field: string]: unknown };
  scopes: string[];
  /** The user picks the number that the site shows him. */
  options: number[];
  expiresAt: number;
  /** It was taken by `oauthQr`, and has one number only. */
  qr: boolean;
}

export function readLogin({ provider, reqId, client, scopes, options, expiresAt, qr }: Fields): LoginRequest {
  const site = fieldsOf(client);
  // Any homeserver may ask, and hosts put it into their own words to the user.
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
