/** Users register their websites here, and change them. */
import { AppError } from '@tarvesk/basics';
import type { Fields } from '@tarvesk/wire';
import { payerOf } from '../../delivery/index.ts';
import type { OAuthParts } from '../needs.ts';
import type { Kept, Site } from '../records.ts';
import { rnd, sha } from '../secrets.ts';
import { readSiteFields } from './site-fields.ts';

const MAX_SITES = 10;

export const sitePublic = (id: string, site: Kept<Site>) => ({
  client_id: id,
  name: site.name,
  domain: site.domain,
  redirect_uris: site.redirects ?? [],
  logo: site.logo || null,
  public: Boolean(site.public),
  blocked: Boolean(site.blocked),
  test: Boolean(site.test),
  logins: site.logins || 0,
  createdAt: site.createdAt || site._at,
  owner: site._owner,
});

export function createSites({ store, rules, intake, tables, issuer, now, log }: OAuthParts) {
  const { sites } = tables;

  function ownSite(user: string, id: unknown): { id: string; site: Kept<Site> } {
    const site = typeof id === 'string' ? sites.get(id) : null;
    if (typeof id !== 'string' || site?._owner !== user)
      throw new AppError('Нет такого сайта', { status: 404 });
    return { id, site };
  }

  function requireRoom(user: string): void {
    if (sites.list(user).length >= MAX_SITES) {
      throw new AppError(`Не больше ${MAX_SITES} сайтов на одного пользователя`, { status: 409 });
    }
  }

  function create(user: string, body: Fields): object {
    const fields = readSiteFields(body);
    requireRoom(user);
    // The site of a user elsewhere counts as stored by his homeserver, which could make up any number of users.
    intake.records.take(payerOf(rules, user), fields);
    const id = `tk_${rnd(12)}`;
    const secret = body.public ? null : rnd(32);
    const site: Site = {
      ...fields,
      public: Boolean(body.public),
      secretHash: secret && sha(secret),
      createdAt: now(),
      logins: 0,
    };
    sites.put(id, site, user);
    log(`сайт для входа ${site.domain} (${id}) зарегистрировал ${user}`);
    const view = sitePublic(id, { ...site, _owner: user, _at: now() });
    return { ok: true, ...view, client_secret: secret, issuer };
  }

  const list = (user: string): object => ({
    sites: sites.list(user).map((site) => sitePublic(site.id, site)),
    issuer,
  });

  function remove(user: string, body: Fields): object {
    const { id } = ownSite(user, body.client_id);
    sites.remove(id);
    store.oauthDelOfClient('rtok', id);
    return { ok: true };
  }

  function renewSecret(user: string, body: Fields): object {
    const { id, site } = ownSite(user, body.client_id);
    const secret = rnd(32);
    sites.change(id, site, { secretHash: sha(secret) });
    return { ok: true, client_id: id, client_secret: secret };
  }

  /** A logo can be replaced, not removed. */
  function update(user: string, body: Fields): object {
    const { id, site } = ownSite(user, body.client_id);
    const fields = readSiteFields(body);
    const changed = sites.change(id, site, { ...fields, logo: fields.logo ?? site.logo });
    return { ok: true, ...sitePublic(id, changed) };
  }

  return function sitesOp(user: string, body: Fields): object {
    switch (body.op ?? 'list') {
      case 'list':
        return list(user);
      case 'create':
        return create(user, body);
      case 'delete':
        return remove(user, body);
      case 'rotate':
        return renewSecret(user, body);
      default:
        return update(user, body);
    }
  };
}
