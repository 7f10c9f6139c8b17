/** Routes for registration, login and recovery, and for what an account keeps about itself. */
import { asText } from '@tarvesk/wire';
import { createPasswordChange } from '../../accounts/password-change.ts';
import { createPrivacy } from '../../accounts/privacy.ts';
import { createRecovery } from '../../accounts/recovery.ts';
import { createRegistration } from '../../accounts/registration.ts';
import { createSignIn } from '../../accounts/sign-in.ts';
import { createVpnLogin } from '../../accounts/vpn-login.ts';
import { createWalletKeys } from '../../accounts/wallet-key.ts';
import { deed, fedGet, get, Reply, type Routes, refuse } from '../route.ts';

export const accountRoutes: Routes = (services) => {
  const register = createRegistration(services);
  const signIn = createSignIn(services);
  const recovery = createRecovery(services);
  const passwords = createPasswordChange(services);
  const vpnLogin = createVpnLogin(services);
  const walletKeys = createWalletKeys(services);
  const privacy = createPrivacy(services);

  return [
    deed('register', 'open', async ({ address, body }) => register(await body(), address)),

    deed('login', 'open', async ({ address, body, res }) =>
      signIn.login(await body(), address, () => res.closed),
    ),
    get('auth-status', 'user', ({ userId }) => ({ authV: signIn.schemeOf(userId) })),
    deed('auth-upgrade', 'user', async ({ userId, token, body }) => {
      const changed = await signIn.upgrade(userId, token, await body());
      return { authV: 2, ...(changed ? undefined : { already: true }) };
    }),

    deed('seed-backup', 'user', async ({ userId, token, body }) =>
      recovery.enablePhrase(userId, token, await body()),
    ),
    deed('recover-seed', 'open', async ({ address, body }) => recovery.recover(await body(), address)),
    deed('key-backup', 'user', async ({ userId, token, body }) =>
      recovery.replaceKeyBackup(userId, token, await body()),
    ),
    deed('change-password', 'user', async ({ userId, token, body }) =>
      passwords.change(userId, token, await body()),
    ),

    get('privacy', 'user', ({ userId }) => privacy.read(userId)),
    deed('privacy', 'user', async ({ userId, body }) => privacy.save(userId, await body())),
    deed('push/register', 'user', async ({ userId, body }) => {
      const fields = await body();
      const endpoint = typeof fields.endpoint === 'string' ? fields.endpoint.trim() : '';
      services.pushWake.registerPush(userId, asText(fields.deviceId), endpoint);
      return { registered: endpoint !== '' };
    }),

    /** The VPN app signs a user in here and gets a token. The wallet service redeems that token. */
    deed('vpn-login', 'open', async ({ address, body }) => vpnLogin.signIn(await body(), address)),
    // The wallet service doesn't sign this request. It shows the token, and the key for which the token was made.
    fedGet('vpn-login/verify', ({ query }) => {
      const userId = vpnLogin.redeem(query.get('token') ?? '', query.get('vpnPub') ?? '');
      return userId ? { ok: true, userId } : new Reply(404, { ok: false, error: 'нет такого входа' });
    }),

    /** Users have the key of their wallet confirmed here, and others ask for it. */
    deed('tovel-key', 'user', async ({ userId, token, body }) =>
      walletKeys.attest(userId, token, await body()),
    ),
    fedGet('tovel-key', ({ query }) => {
      const userId = query.get('userId') ?? '';
      const tovelPub = walletKeys.attestedKey(userId);
      return tovelPub ? { userId, tovelPub } : refuse(404, 'нет ключа');
    }),
  ];
};
