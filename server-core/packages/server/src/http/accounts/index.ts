/** The way in: registration, login, recovery, and what an account keeps about itself. */
import { asText, numberOr } from '@tarvesk/wire';
import { createPasswordChange } from '../../accounts/password-change.ts';
import { cleanPrivacy, NEVER_SAVED } from '../../accounts/privacy.ts';
import { createRecovery } from '../../accounts/recovery.ts';
import { createRegistration } from '../../accounts/registration.ts';
import { createSignIn } from '../../accounts/sign-in.ts';
import { assertUnchanged } from '../../accounts/unchanged.ts';
import { createVpnLogin } from '../../accounts/vpn-login.ts';
import { createWalletKeys } from '../../accounts/wallet-key.ts';
import { wasUndone } from '../../store/index.ts';
import { deed, fedGet, get, Reply, type Routes, refuse } from '../route.ts';

export const accountRoutes: Routes = (services) => {
  const { store, pushWake } = services;
  const register = createRegistration(services);
  const signIn = createSignIn(services);
  const recovery = createRecovery(services);
  const passwords = createPasswordChange(services);
  const vpnLogin = createVpnLogin(services);
  const walletKeys = createWalletKeys(services);
  const privacyOf = (userId: string) => {
    const { at, ...privacy } = store.getPrivacy(userId) ?? NEVER_SAVED;
    return { privacy, at: numberOr(at, 0) };
  };

  return [
    deed('register', 'open', async ({ address, body }) => register(await body(), address)),

    deed('login', 'open', async ({ address, body }) => signIn.login(await body(), address)),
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
    deed('devices/new-token', 'user', async ({ userId, token, body }) => ({
      token: await passwords.renewToken(userId, token, await body()),
    })),
    deed('change-password', 'user', async ({ userId, token, body }) => {
      const undone = await passwords.change(userId, token, await body());
      return { ...(undone.length > 0 && { undone }) };
    }),

    /** `at`: when what the device knows was made. */
    get('privacy', 'user', ({ userId, query }) => {
      const known = Number(query.get('at'));
      const { privacy, at } = privacyOf(userId);
      return { privacy, at, ...(known > at && wasUndone(store, known) && { undone: true }) };
    }),
    deed('privacy', 'user', async ({ userId, body }) => {
      const { privacy: sent, replaces, madeAt } = await body();
      const known = privacyOf(userId);
      assertUnchanged(known.privacy, replaces);
      const privacy = cleanPrivacy(sent);
      // Of those that a restore has undone, the latest counts.
      const at = numberOr(madeAt, Math.max(services.now(), known.at + 1));
      store.putPrivacy(userId, { ...privacy, at });
      return { privacy, at };
    }),
    deed('push/register', 'user', async ({ userId, body }) => {
      const fields = await body();
      const endpoint = typeof fields.endpoint === 'string' ? fields.endpoint.trim() : '';
      pushWake.registerPush(userId, asText(fields.deviceId), endpoint);
      return { registered: endpoint !== '' };
    }),

    /** The VPN app signs in, and the wallet service redeems its token. */
    deed('vpn-login', 'open', async ({ address, body }) => vpnLogin.signIn(await body(), address)),
    // Unsigned: to know both the token and the key it was made for is the proof.
    fedGet('vpn-login/verify', ({ query }) => {
      const userId = vpnLogin.redeem(query.get('token') ?? '', query.get('vpnPub') ?? '');
      return userId ? { ok: true, userId } : new Reply(404, { ok: false, error: 'нет такого входа' });
    }),

    /** A user has its wallet key attested, and others ask for it. */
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
