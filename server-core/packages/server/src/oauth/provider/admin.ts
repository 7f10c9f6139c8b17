/** Administrators of the provider list the sites, and block them. */
import { AppError } from '@tarvesk/basics';
import { asText, type Fields } from '@tarvesk/wire';
import type { OAuthParts } from '../needs.ts';
import { sitePublic } from './sites.ts';

export function createSiteAdmin({ store, rules, tables, notifyLogin, now, log }: OAuthParts) {
  const { sites } = tables;
  return {
    allSites: () => ({ sites: sites.list().map((site) => sitePublic(site.id, site)) }),

    block(admin: string, body: Fields): object {
      const id = asText(body.client_id);
      const site = sites.get(id);
      if (!site) throw new AppError('Нет такого сайта', { status: 404 });
      const blocked = Boolean(body.blocked);
      const { name, domain, _owner: owner } = site;
      sites.change(id, site, {
        blocked,
        blockedBy: blocked ? admin : null,
        blockedAt: blocked ? now() : null,
      });
      if (blocked) for (const kind of ['rtok', 'atok']) store.oauthDelOfClient(kind, id);
      log(`сайт ${domain} (${id}) ${blocked ? 'заблокирован' : 'разблокирован'} админом ${admin}`);
      if (owner && rules.isLocal(owner)) {
        const event = blocked ? 'blocked' : 'unblocked';
        notifyLogin(owner, { type: 'oauth-site', event, client_id: id, name, domain });
      }
      return { ok: true };
    },
  };
}
