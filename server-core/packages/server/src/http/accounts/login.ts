/** Where a user signs in. */
import { createSignIn } from '../../accounts/sign-in.ts';
import type { Services } from '../../services.ts';
import { get, post, type Route } from '../route.ts';

export function loginRoutes(services: Pick<Services, 'store' | 'lockout' | 'presence'>): Route[] {
  const signIn = createSignIn(services);
  return [
    post('login', 'open', async ({ address, body }) => ({
      ok: true,
      ...(await signIn.login(await body(), address)),
    })),
    get('auth-status', 'user', ({ userId }) => ({ authV: signIn.schemeOf(userId) })),
    post('auth-upgrade', 'user', async ({ userId, token, body }) => {
      const changed = await signIn.upgrade(userId, token, await body());
      return { ok: true, authV: 2, ...(changed ? undefined : { already: true }) };
    }),
  ];
}
