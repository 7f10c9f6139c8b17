/** Changes the credential of an account from one of its devices. */
import { AppError, DAY_MS } from '@tarvesk/basics';
import { asText, type Fields } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import {
  assertStillOwner,
  createCredentials,
  isKey64,
  readNewSecret,
  upgradeRequired,
} from './credentials.ts';
import { hashPasswordAsync } from './password.ts';
import { assertWeight } from './weight.ts';

const TEXTS = {
  passwordNeeded: 'Нужен текущий пароль для перехода на новую защиту',
  wrong: 'Неверный текущий пароль',
};

export function createPasswordChange(
  needs: Pick<Services, 'store' | 'lockout' | 'live' | 'pushWake' | 'now'>,
) {
  const { store, live, lockout, pushWake, now } = needs;
  const credentials = createCredentials(needs);

  /**
   * From when on this login may change the password: whoever stole it must not lock the owner out at once. Accounts
   * of old apps never had a device, and wait for nothing; revoking all devices frees nobody from waiting.
   */
  function allowedFrom(userId: string, token: string, deviceId: string): number {
    const devices = store.getDevices(userId);
    if (devices.length === 0 && !store.hadDevice(userId)) return 0;
    const login = store.getToken(token);
    const device = devices.find((known) => known.deviceId === login?.deviceId && known.deviceId === deviceId);
    if (!login || !device) {
      throw new AppError('Это устройство не зарегистрировано в аккаунте', {
        status: 403,
        code: 'device-unknown',
      });
    }
    // A fresh login that took over an old device's name does not take over its age.
    return DAY_MS + (login.adopted ? Math.max(device.addedAt, login.createdAt) : device.addedAt);
  }

  return {
    /** Resolves with the time from which this device may do it, when that is still ahead; else with null. */
    async change(userId: string, token: string, sent: Fields): Promise<number | null> {
      const old = { password: sent.oldPassword, authKey: sent.oldAuthKey };
      assertWeight(sent.keyBackup, 'ownCopy');
      await credentials.proveOwner(userId, token, old, TEXTS);
      const { authV: scheme, hash } = store.getAccount(userId) ?? {};
      if (scheme === 2 && !isKey64(sent.newAuthKey)) throw upgradeRequired();
      const { secret, authV } = readNewSecret(sent);
      const deviceId = asText(sent.deviceId);
      const availableAt = allowedFrom(userId, token, deviceId);
      if (now() < availableAt) return availableAt;

      const credential = await lockout.inTurn([userId], () => hashPasswordAsync(secret));
      assertStillOwner(needs, { userId, token, hash, wrong: TEXTS.wrong });
      const endOthers = sent.revokeOthers === true;
      store._tx(() => {
        store.setPassword(userId, { ...credential, authV });
        if (sent.keyBackup) store.putKeyBackup(userId, sent.keyBackup);
        if (endOthers) store.revokeTokens(userId, token);
      });
      const at = now();
      live.notifyEvent(userId, {
        type: 'account',
        event: 'password-changed',
        deviceId: deviceId || null,
        at,
      });
      if (endOthers) {
        live.closeDeadLogins(userId, { type: 'account', event: 'session-revoked', at });
        pushWake.forgetOtherPush(userId, store.getToken(token)?.deviceId ?? null);
      }
      return null;
    },
  };
}
