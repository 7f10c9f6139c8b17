/** Leaving for good: asked for, taken back, or decided by an administrator. */
import { createCredentials } from '../../accounts/credentials.ts';
import type { Services } from '../../services.ts';
import { get, post, type Route } from '../route.ts';

export type DeletionRouteNeeds = Pick<Services, 'store' | 'lockout' | 'accountEnd'>;

const TEXTS = { passwordNeeded: 'Нужен пароль', wrong: 'Неверный пароль' };

export function deletionRoutes(services: DeletionRouteNeeds): Route[] {
  const { accountEnd } = services;
  const credentials = createCredentials(services);
  return [
    get('account/delete-status', 'user', ({ userId }) => accountEnd.status(userId)),
    post('account/delete', 'user', async ({ userId, token, body }) => {
      const sent = await body();
      await credentials.proveOwner(userId, token, sent, TEXTS);
      return { ok: true, ...accountEnd.request(userId, sent) };
    }),
    post('account/delete-cancel', 'user', ({ userId }) => ({
      ok: true,
      cancelled: accountEnd.cancel(userId),
    })),
    post('admin/delete-user', 'admin', async ({ userId: admin, body }) =>
      accountEnd.deleteNow((await body()).userId, admin),
    ),
  ];
}
