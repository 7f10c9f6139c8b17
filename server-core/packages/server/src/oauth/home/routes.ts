/** What apps of this server's users, and the providers of websites, reach on every homeserver. */
import type { Fields } from '@tarvesk/wire';
import { any, fedPost, get, post, type Route, refuse } from '../../http/route.ts';
import type { ProviderNames } from '../needs.ts';
import type { createHome } from './home.ts';

interface HomeRouteNeeds extends ProviderNames {
  readonly home: ReturnType<typeof createHome>;
  readonly sites: (user: string, body: Fields) => object | Promise<object>;
  readonly grants: (user: string, body: Fields) => object | Promise<object>;
}

export function homeRoutes(needs: HomeRouteNeeds): Route[] {
  const { home, providerDomain, issuer, sites, grants } = needs;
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
      home.receiveLoginRequest(event);
      return { ok: true };
    }),
    ...clientRoutes.flatMap((route) => [route, any(route.path, 'user', noSuchMethod)]),
    any('oauth/*', 'user', noSuchMethod),
  ];
}
