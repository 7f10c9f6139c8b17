/** What apps of this server's users, and the providers of websites, reach on every homeserver. */
import type { Fields } from '@tarvesk/wire';
import { any, fedPost, get, post, type Route, refuse } from '../../http/route.ts';
import { TOO_MANY_LOGINS } from '../login-events.ts';
import type { ProviderNames } from '../needs.ts';
import type { Limited } from '../rate-limit.ts';
import type { createHome } from './home.ts';

/** Any server may call itself a provider, but few logins go through one that the network has not named. */
const LOGINS_OF_PROVIDER = 600;
const LOGINS_OF_OTHERS = 60;

interface HomeRouteNeeds extends ProviderNames {
  readonly home: ReturnType<typeof createHome>;
  readonly limited: Limited;
  readonly sites: (user: string, body: Fields) => object | Promise<object>;
  readonly grants: (user: string, body: Fields) => object | Promise<object>;
}

export function homeRoutes(needs: HomeRouteNeeds): Route[] {
  const { home, providerDomain, issuer, limited, sites, grants } = needs;
  const noSuchMethod = () => refuse(404, 'Нет такого метода');
  const clientRoutes = [
    get('oauth/pending', 'user', ({ userId }) => ({
      pending: home.pendingOf(userId),
      provider: providerDomain,
      issuer,
    })),
    post('oauth/answer', 'user', async ({ userId, body }) => home.answer(userId, await body())),
    post('oauth/qr', 'user', async ({ userId, body }) => home.claim(userId, await body())),
    post('oauth/sites', 'user', async ({ userId, body }) => sites(userId, await body())),
    post('oauth/grants', 'user', async ({ userId, body }) => grants(userId, await body())),
  ];
  return [
    fedPost('oauth-login-request', async ({ fedOrigin, body }) => {
      const event = await body();
      if (!fedOrigin || event.provider !== fedOrigin) return refuse(403, 'Запрос не от сервера входа');
      const most = fedOrigin === providerDomain ? LOGINS_OF_PROVIDER : LOGINS_OF_OTHERS;
      if (limited(`provider:${fedOrigin}`, most)) return refuse(429, TOO_MANY_LOGINS);
      home.receiveLoginRequest(event);
      return { ok: true };
    }),
    ...clientRoutes.flatMap((route) => [route, any(route.path, 'user', noSuchMethod)]),
    any('oauth/*', 'user', noSuchMethod),
  ];
}
