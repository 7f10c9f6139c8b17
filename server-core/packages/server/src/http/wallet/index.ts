/** A user's wallet, and the tovels that administrators give. */
import { createWallet } from '../../wallet/index.ts';
import { get, post, type Routes } from '../route.ts';

export const walletRoutes: Routes = (services) => {
  const wallet = createWallet(services);
  return [
    get('wallet', 'user', ({ userId }) => wallet.view(userId)),
    post('tovels/send', 'user', async ({ userId, body }) => ({
      ok: true,
      balance: wallet.send(userId, await body()),
    })),
    post('tovels/buy', 'user', async ({ userId, body }) => ({
      ok: true,
      balance: wallet.buy(userId, (await body()).amount),
      demo: true,
    })),
    post('tovels/grant', 'admin', async ({ userId, body }) => ({
      ok: true,
      ...wallet.grant(userId, await body()),
    })),
  ];
};
