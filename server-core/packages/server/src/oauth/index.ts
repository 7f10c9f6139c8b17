/** Signing in to websites: the network's provider, and the home server that asks its own users. */
import { HOUR_MS } from '@tarvesk/basics';
import { createAskProvider } from './home/ask-provider.ts';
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

export function createOAuth(needs: OAuthNeeds) {
  const names = providerNames(needs);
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
  const operations = {
    'oauth-login-result': loginResult.acceptResult,
    'oauth-login-claim': loginStart.claimQr,
    'oauth-sites': createSites(shared),
    'oauth-grants': createGrants(shared),
  };
  const askProvider = createAskProvider(shared, operations);
  const home = createHome({ ...shared, askProvider });

  return {
    routes: [
      ...(names.isProvider ? providerRoutes({ ...shared, ...loginStart, ...loginResult, operations }) : []),
      ...homeRoutes({ ...shared, home, askProvider }),
    ],
    /** Removes logins, codes and tokens that are over. */
    prune() {
      for (const kind of ['req', 'code', 'pend']) store.oauthPrune(kind, HOUR_MS);
      // All access tokens last equally long and are never changed. So their age tells which are over.
      store.oauthPrune('atok', ACCESS_TTL * 1000);
    },
  };
}
