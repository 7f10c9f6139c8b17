/** Routes for a user's wallet, and for the tovels that administrators give. */
import { createWallet } from '../../wallet/index.ts';
import { deed, get, type Routes } from '../route.ts';

export const walletRoutes: Routes = (services) => {
  const wallet = createWallet(services);
  return [
    get('wallet', 'user', ({ userId }) => wallet.view(userId)),
    deed('tovels/send', 'user', async ({ userId, body }) => ({ balance: wallet.send(userId, await body()) })),
    deed('tovels/buy', 'user', async ({ userId, body }) => ({
      balance: wallet.buy(userId, (await body()).amount),
      demo: true,
    })),
    deed('tovels/grant', 'admin', async ({ userId, body }) => wallet.grant(userId, await body())),
  ];
};
