/** What a user sees of a site that asks for a login. */
import { asText, fieldsOf } from '@tarvesk/wire';
import type { Kept, Site } from './records.ts';

const MAX_LOGO = 200_000;
const LOGO = /^data:image\/(?:png|jpeg|webp);base64,[A-Za-z0-9+/=]+$/;

export interface SiteCard {
  client_id: string;
  name: string;
  domain: string;
  /** The user who registered the site. */
  owner: string;
  logo: string | null;
  test: boolean;
}

/** A picture that needs no request and runs nothing; anything else is no logo. */
export const logoOf = (value: unknown): string | null =>
  typeof value === 'string' && value.length < MAX_LOGO && LOGO.test(value) ? value : null;

export const clientCard = (id: string, site: Kept<Site>): SiteCard => ({
  client_id: id,
  name: site.name,
  domain: site.domain,
  owner: site._owner ?? '',
  logo: site.logo || null,
  test: site.test,
});

/** Another server's card, within the limits of our own. */
export function readCard(value: unknown): SiteCard {
  const { client_id, name, domain, owner, logo, test } = fieldsOf(value);
  return {
    client_id: asText(client_id).slice(0, 64),
    name: asText(name).slice(0, 80),
    domain: asText(domain).slice(0, 253),
    owner: asText(owner).slice(0, 320),
    logo: logoOf(logo),
    test: Boolean(test),
  };
}
