/** Where a user has its wallet key attested, and others ask for it. */
import { createWalletKeys } from '../../accounts/wallet-key.ts';
import type { Services } from '../../services.ts';
import { fedGet, post, type Route, refuse } from '../route.ts';

export function tovelKeyRoutes(services: Pick<Services, 'store' | 'lockout' | 'rules'>): Route[] {
  const walletKeys = createWalletKeys(services);
  return [
    post('tovel-key', 'user', async ({ userId, body }) => {
      await walletKeys.attest(userId, await body());
      return { ok: true };
    }),
    fedGet('tovel-key', ({ query }) => {
      const userId = query.get('userId') ?? '';
      const tovelPub = walletKeys.attestedKey(userId);
      return tovelPub ? { userId, tovelPub } : refuse(404, 'нет ключа');
    }),
  ];
}
