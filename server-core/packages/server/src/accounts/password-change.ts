/** Changes the credential of an account from one of its devices. */
import { AppError } from '@tarvesk/basics';
import type { Fields } from '@tarvesk/wire';
import { createCredentials, isKey64, readNewSecret, secretOf, upgradeRequired } from './credentials.ts';
import { tellEnded } from './end-others.ts';
import { type Guess, guessFrom, ownGuess } from './lockout.ts';
import type { AccountNeeds } from './needs.ts';
import { hashPasswordAsync, verifyPasswordAsync } from './password.ts';
import { assertSettled } from './settled-login.ts';
import { newToken } from './tokens.ts';
import { undoOthers } from './undo-others.ts';
import { warnDevices } from './warn-devices.ts';
import { assertWeight } from './weight.ts';

const TEXTS = {
  passwordNeeded: 'Нужен текущий пароль для перехода на новую защиту',
  wrong: 'Неверный текущий пароль',
};

export function createPasswordChange(needs: AccountNeeds) {
  const { store, lockout } = needs;
  const credentials = createCredentials(needs);

  /** The same request once more, since its answer was lost: the old password is wrong by now, and the new one in force. */
  async function isRepeated(
    userId: string,
    token: string,
    { newAuthKey, newPassword }: Fields,
  ): Promise<boolean> {
    const account = store.getAccount(userId);
    const secret = secretOf(account, { password: newPassword, authKey: newAuthKey });
    return credentials.turnOf(userId, token)(() => verifyPasswordAsync(secret, account));
  }

  /** Whether the password is the new one already. Throws when the caller knows neither. */
  async function isChanged(userId: string, token: string, sent: Fields, guess?: Guess): Promise<boolean> {
    const old = { password: sent.oldPassword, authKey: sent.oldAuthKey };
    try {
      await credentials.proveOwner(userId, token, old, TEXTS, guess);
      return false;
    } catch (refusal) {
      const isWrong = refusal instanceof AppError && refusal.code === 'wrong-password';
      if (isWrong && (await isRepeated(userId, token, sent))) return true;
      throw refusal;
    }
  }

  return {
    /**
     * A token that nobody has who has copied the login's. Only for who knows the password: with one of his own, the thief of a
     * copy would throw out the device itself. Nor may he use up its tries: then those of its address count, as for a sign-in.
     */
    async renewToken(userId: string, token: string, sent: Fields, address: string): Promise<string> {
      const isUsedUp = lockout.isLocked(ownGuess(userId, token));
      await isChanged(userId, token, sent, isUsedUp ? guessFrom(address, 'password', userId) : undefined);
      const renewed = newToken();
      store.renewToken(token, renewed);
      return renewed;
    },

    async change(userId: string, token: string, sent: Fields): Promise<void> {
      assertWeight(sent.keyBackup, 'ownCopy');
      if (await isChanged(userId, token, sent)) return;
      if (store.getAccount(userId)?.authV === 2 && !isKey64(sent.newAuthKey)) throw upgradeRequired();
      const { secret, authV } = readNewSecret(sent);
      assertSettled(needs, userId, token, 'Смена пароля');

      const credential = await credentials.turnOf(userId, token)(() => hashPasswordAsync(secret));
      const isAlone = sent.revokeOthers === true;
      const { deviceId = null, id = 0 } = store.getToken(token) ?? {};
      store._tx(() => {
        store.setPassword(userId, { ...credential, authV });
        if (sent.keyBackup) {
          store.putKeyBackup(userId, sent.keyBackup);
          store._updateAccount(userId, { isKeyBackupStale: false });
        }
        warnDevices(needs, userId, { event: 'password-changed', deviceId });
        if (isAlone) store.revokeTokens(userId, token);
        if (isAlone) undoOthers(needs, userId, id);
      });
      if (isAlone) tellEnded(needs, userId);
    },
  };
}
