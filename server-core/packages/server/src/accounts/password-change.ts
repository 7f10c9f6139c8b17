/** Changes the credential of an account from one of its devices. */
import type { Fields } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import {
  assertStillOwner,
  createCredentials,
  isKey64,
  readNewSecret,
  upgradeRequired,
} from './credentials.ts';
import { hashPasswordAsync } from './password.ts';
import { assertSettled } from './settled-login.ts';
import { warnDevices } from './warn-devices.ts';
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

  return {
    async change(userId: string, token: string, sent: Fields): Promise<void> {
      const old = { password: sent.oldPassword, authKey: sent.oldAuthKey };
      assertWeight(sent.keyBackup, 'ownCopy');
      await credentials.proveOwner(userId, token, old, TEXTS);
      const { authV: scheme, hash } = store.getAccount(userId) ?? {};
      if (scheme === 2 && !isKey64(sent.newAuthKey)) throw upgradeRequired();
      const { secret, authV } = readNewSecret(sent);
      assertSettled(needs, userId, token, 'Смена пароля');

      const credential = await lockout.inTurn([userId], () => hashPasswordAsync(secret));
      assertStillOwner(needs, { userId, token, hash, wrong: TEXTS.wrong });
      const endOthers = sent.revokeOthers === true;
      store._tx(() => {
        store.setPassword(userId, { ...credential, authV });
        if (sent.keyBackup) store.putKeyBackup(userId, sent.keyBackup);
        if (endOthers) store.revokeTokens(userId, token);
      });
      const deviceId = store.getToken(token)?.deviceId ?? null;
      if (endOthers) {
        live.closeDeadLogins(userId, { type: 'account', event: 'session-revoked', at: now() });
        pushWake.forgetOtherPush(userId, deviceId);
      }
      warnDevices(needs, userId, { event: 'password-changed', deviceId });
    },
  };
}
