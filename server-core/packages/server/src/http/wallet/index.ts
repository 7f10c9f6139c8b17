/** A user's wallet, and the tovels that administrators give. */
import type { Services } from '../../services.ts';
import { createWallet } from '../../wallet/index.ts';
import { get, post, type Route } from '../route.ts';

export function walletRoutes(services: Pick<Services, 'store' | 'rules' | 'live'>): Route[] {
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
}
