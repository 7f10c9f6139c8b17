/** Signing in to websites: the network's provider, and the home server that asks its own users. */
import { HOUR_MS } from '@tarvesk/basics';
import type { Fields } from '@tarvesk/wire';
import { askProvider } from './home/ask-provider.ts';
import { createHome } from './home/home.ts';
import { homeRoutes } from './home/routes.ts';
import { type OAuthNeeds, providerNames } from './needs.ts';
import { createNotifyLogin } from './notify-login.ts';
import { createLoginPaces } from './paces.ts';
import { createGrants } from './provider/grants.ts';
import { createLoginResult } from './provider/login-result.ts';
import { createLoginStart } from './provider/login-start.ts';
import { providerRoutes } from './provider/routes.ts';
import { createSites } from './provider/sites.ts';
import { ACCESS_TTL } from './provider/tokens.ts';
import { createTables } from './records.ts';

const PROVIDER_MS = 15_000;

export function createOAuth(needs: OAuthNeeds) {
  const names = providerNames(needs);
  const { isProvider, providerDomain } = names;
  const { store } = needs;
  const tables = createTables(store);
  const shared = {
    ...needs,
    ...names,
    tables,
    paces: createLoginPaces(needs.now),
    notifyLogin: createNotifyLogin(needs),
  };

  const loginResult = createLoginResult(shared);
  const loginStart = createLoginStart({
    ...shared,
    receiveLoginRequest: (event) => home.receiveLoginRequest({ ...event }),
  });
  const home = createHome({ ...shared, ownProvider: { ...loginStart, ...loginResult } });

  const sitesOp = createSites(shared);
  const grantsOp = createGrants(shared);
  /** The register of sites and grants is the provider's. */
  const passOn = (route: string) => (user: string, body: Fields) =>
    askProvider(needs, {
      provider: providerDomain,
      route,
      from: user,
      body,
      timeoutMs: PROVIDER_MS,
      silent: providerDomain
        ? `Сервер входа ${providerDomain} недоступен — попробуйте позже`
        : 'Вход на сайты здесь не настроен: в настройках сервера нет oauthProviderDomain',
    });

  return {
    routes: [
      ...(isProvider ? providerRoutes({ ...shared, ...loginStart, ...loginResult, sitesOp, grantsOp }) : []),
      ...homeRoutes({
        ...shared,
        home,
        sites: isProvider ? sitesOp : passOn('oauth-sites'),
        grants: isProvider ? grantsOp : passOn('oauth-grants'),
      }),
    ],
    /** Removes what has had its time. */
    prune() {
      for (const kind of ['req', 'code', 'pend']) store.oauthPrune(kind, HOUR_MS);
      // An access token is written once, so its age tells its end.
      store.oauthPrune('atok', ACCESS_TTL * 1000);
    },
  };
}
