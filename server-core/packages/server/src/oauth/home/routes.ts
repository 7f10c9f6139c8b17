/** Routes of every homeserver: for its users' apps, and for providers. */
import { any, fedPost, get, post, type Route, refuse } from '../../http/route.ts';
import type { ProviderNames } from '../needs.ts';
import type { AskProvider } from './ask-provider.ts';
import type { createHome } from './home.ts';

interface HomeRouteNeeds extends ProviderNames {
  readonly home: ReturnType<typeof createHome>;
  readonly askProvider: AskProvider;
}

const PROVIDER_MS = 15_000;

export function homeRoutes(needs: HomeRouteNeeds): Route[] {
  const { home, providerDomain, issuer, askProvider } = needs;
  const silent = providerDomain
    ? `Сервер входа ${providerDomain} недоступен — попробуйте позже`
    : 'Вход на сайты здесь не настроен: в настройках сервера нет oauthProviderDomain';
  const noSuchMethod = () => refuse(404, 'Нет такого метода');
  const clientRoutes = [
    get('oauth/pending', 'user', ({ userId }) => ({
      pending: home.pendingOf(userId),
      provider: providerDomain,
      issuer,
    })),
    post('oauth/answer', 'user', async ({ userId, body }) => home.answer(userId, await body())),
    post('oauth/qr', 'user', async ({ userId, body }) => home.claim(userId, await body())),
    ...['sites', 'grants'].map((name) =>
      post(`oauth/${name}`, 'user', async ({ userId, body }) =>
        askProvider(providerDomain, `oauth-${name}`, userId, await body(), silent, PROVIDER_MS),
      ),
    ),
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
