/** The list of sites that a user has signed in to, and signing out of them. */
import { AppError } from '@tarvesk/basics';
import { asText, type Fields } from '@tarvesk/wire';
import type { OAuthParts } from '../needs.ts';

export const grantId = (user: string, clientId: string): string => `${user}|${clientId}`;

export function createGrants({ store, tables }: OAuthParts) {
  const { grants, sites } = tables;

  const list = (user: string) =>
    grants.list(user).map(({ client_id, profile, scopes, firstAt, lastAt, count }) => {
      const site = sites.get(client_id);
      return {
        client_id,
        name: site?.name ?? '—',
        domain: site?.domain ?? '',
        profile: Boolean(profile),
        scopes: scopes ?? [],
        firstAt,
        lastAt,
        count: count || 0,
        blocked: Boolean(site?.blocked),
      };
    });

  function revoke(user: string, clientId: string): number {
    grants.remove(grantId(user, clientId));
    // Logins that are under way end as well. They would still give the site lasting tokens, which no list would show.
    for (const kind of ['req', 'code', 'atok']) store.oauthDelOfClient(kind, clientId, user);
    return store.oauthDelOfClient('rtok', clientId, user);
  }

  return function grantsOp(user: string, body: Fields): object {
    const { op = 'list', client_id } = body;
    if (op === 'list') return { grants: list(user) };
    if (op === 'revoke' && client_id) return { ok: true, revokedTokens: revoke(user, asText(client_id)) };
    if (op === 'sign-out') return { ok: true, revokedTokens: store.endSiteLogins(user) };
    throw new AppError('Неизвестная операция', { status: 400 });
  };
}
