/** Where the VPN app signs in, and the wallet service redeems its token. */
import { createVpnLogin } from '../../accounts/vpn-login.ts';
import type { Services } from '../../services.ts';
import { fedGet, post, Reply, type Route } from '../route.ts';

export function vpnLoginRoutes(
  services: Pick<Services, 'store' | 'lockout' | 'presence' | 'live' | 'now'>,
): Route[] {
  const vpnLogin = createVpnLogin(services);
  return [
    post('vpn-login', 'open', async ({ address, body }) => ({
      ok: true,
      ...(await vpnLogin.signIn(await body(), address)),
    })),
    // Unsigned: to know both the token and the key it was made for is the proof.
    fedGet('vpn-login/verify', ({ query }) => {
      const userId = vpnLogin.redeem(query.get('token') ?? '', query.get('vpnPub') ?? '');
      return userId ? { ok: true, userId } : new Reply(404, { ok: false, error: 'нет такого входа' });
    }),
  ];
}
