/** What the user's devices show of a site that asks for a login. */
import { asText, fieldsOf } from '@tarvesk/wire';
import type { Kept, Site } from './records.ts';

const MAX_LOGO = 200_000;
const MAX_AVATAR = 300_000;
const PICTURE = /^data:image\/(?:png|jpeg|webp);base64,[A-Za-z0-9+/=]+$/;

export interface SiteCard {
  client_id: string;
  name: string;
  domain: string;
  /** The user who registered the site. */
  owner: string;
  logo: string | null;
  test: boolean;
}

/**
 * Takes only a plain picture, written out: websites put it into their pages, where anything else could load or run something.
 */
const pictureOf = (value: unknown, maxLength: number): string | null =>
  typeof value === 'string' && value.length < maxLength && PICTURE.test(value) ? value : null;

export const logoOf = (value: unknown): string | null => pictureOf(value, MAX_LOGO);
export const avatarOf = (value: unknown): string | null => pictureOf(value, MAX_AVATAR);

export const clientCard = (id: string, site: Kept<Site>): SiteCard => ({
  client_id: id,
  name: site.name,
  domain: site.domain,
  owner: site._owner ?? '',
  logo: site.logo || null,
  test: site.test,
});

/** Reads the card that another server sent. */
export function readCard(value: unknown): SiteCard {
  const { client_id, name, domain, owner, logo, test } = fieldsOf(value);
  return {
    client_id: asText(client_id),
    name: asText(name).slice(0, 80),
    domain: asText(domain),
    owner: asText(owner),
    logo: logoOf(logo),
    test: Boolean(test),
  };
}
