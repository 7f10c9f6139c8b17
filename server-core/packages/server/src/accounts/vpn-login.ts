/** Signs the VPN app in. It gets no session and no keys, only a token that the wallet service redeems once. */

import { AppError, BoundedMap } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { isKey64, type Secrets } from './credentials.ts';
import type { AccountNeeds } from './needs.ts';
import { createCredentialSignIn, DELETED, hasSecret } from './sign-in.ts';
import { warnDevices } from './warn-devices.ts';

const TOKEN_TTL_MS = 120_000;
const MAX_TOKENS = 10_000;
const MAX_NAME = 60;

interface VpnSignIn extends Secrets {
  userId?: unknown;
  /** The key of the VPN app's device. The token is of use only together with this key. */
  vpnPub?: unknown;
  name?: unknown;
}

/** Cleans the name of the VPN device. The user's apps show it, and some might read it as HTML. */
function deviceName(name: unknown): string {
  const plain = String(name ?? '').replace(/[\u0000-\u001f<>]/g, ' ');
  return plain.trim().slice(0, MAX_NAME) || 'Tarvesk VPN';
}

export function createVpnLogin(needs: AccountNeeds) {
  const { store, now } = needs;
  const vpnLoginTokens = new BoundedMap<string, { userId: string; vpnPub: string }>({
    max: MAX_TOKENS,
    ttlMs: TOKEN_TTL_MS,
    now,
  });
  const prove = createCredentialSignIn(needs, {
    passwordNeeded: 'Нужен пароль (аккаунт ещё на старой защите)',
    memorial: DELETED,
  });

  return {
    async signIn({ userId, vpnPub, name, ...secrets }: VpnSignIn, ip: string) {
      if (typeof userId !== 'string' || !isKey64(vpnPub) || !hasSecret(secrets)) {
        throw new AppError('Нужны userId, пароль и ключ устройства', { status: 400 });
      }
      await prove(userId, ip, secrets);
      if (store.getPrivacy(userId)?.vpnPassword !== true) {
        throw new AppError(
          'Вход в Tarvesk VPN по паролю выключен. Включите его в Тарвеске: Настройки → Конфиденциальность → «Вход в Tarvesk VPN по паролю» — или войдите по QR-коду',
          { status: 403, code: 'vpn-password-off' },
        );
      }
      const token = randomHex(24);
      vpnLoginTokens.set(token, { userId, vpnPub });
      warnDevices(needs, userId, { event: 'vpn-device', name: deviceName(name) });
      return { userId, token };
    },

    /**
     * Gives the user to whom a token belongs, and ends the token. Null when the token is unknown or was made for
     * another device key.
     */
    redeem(token: string, vpnPub: string): string | null {
      const login = vpnLoginTokens.get(token);
      if (!login || login.vpnPub !== vpnPub) return null;
      vpnLoginTokens.delete(token);
      return login.userId;
    },
  };
}
