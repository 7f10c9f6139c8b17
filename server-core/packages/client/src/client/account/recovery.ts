/** The recovery phrase: a sealed copy of the identity on the homeserver, which never sees the phrase itself. */
import { AppError } from '@tarvesk/basics';
import {
  bytesToHex,
  deriveKeyFromPassword,
  derivePasswordKeys,
  generateMnemonic,
  isValidMnemonic,
  normalizeMnemonic,
  sealJSON,
  utf8,
} from '@tarvesk/crypto';
import { sha256 } from '@tarvesk/crypto/primitives';
import { mayPassLater, textOr } from '@tarvesk/wire';
import { PHRASE_PATH, RECOVERY_PATH } from '../net/paths.ts';
import { codeOf } from '../net/request-error.ts';
import type { Client } from '../types/client.ts';
import { assertOwnKeys, KEY_BACKUP, meetKeys, openSecret, ownKeys, replaceBackup } from './key-backup.ts';
import { enterSession } from './login.ts';
import { withoutLink } from './only-login.ts';
import { askAuthV, assertNewPassword, inEitherForm, inOneForm, keysFor } from './password.ts';
import type { Account, AccountMembers } from './types.ts';

export function recovery(c: Client) {
  /** Without an answer nobody knows which phrase holds: the user has to see the new one, and the request goes on. */
  async function storePhrase(body: object, isSecret: boolean): Promise<void> {
    const madeAt = c.nowMs();
    const refusal = await c._post(PHRASE_PATH, body).then(
      () => null,
      (error: unknown) => error,
    );
    if (refusal && (!mayPassLater(refusal) || codeOf(refusal) === 'too-many')) throw refusal;
    c.net.outbox.forgetPath(PHRASE_PATH);
    if (!refusal) return;
    const secret = isSecret && ({ secret: true } as const);
    await c.net.outbox.add({
      path: PHRASE_PATH,
      body: { ...body, madeAt },
      orTell: 'phrase-refused',
      ...secret,
    });
  }

  return {
    async enableSeedRecovery(password) {
      assertOwnKeys(c);
      const phrase = generateMnemonic();
      const backup = {
        seedBackup: sealJSON(deriveKeyFromPassword(phrase, c.userId), c.account.exportSecret()),
        seedAuth: c.account.seedAuth(phrase),
      };
      if (!password) {
        await storePhrase(backup, false);
        return phrase;
      }
      // Another device may have moved the account to the newer scheme, in which the password must not travel.
      const isOld = c.authV !== 2 && (!(await c.account.offersAuthV2()) || (await askAuthV(c)) === 1);
      await inEitherForm(password, async (form) => {
        const credential = isOld ? form : (await derivePasswordKeys(form, c.userId)).authKey;
        return storePhrase({ ...backup, password: credential }, isOld);
      });
      return phrase;
    },

    async recoverBySeed(phrase, typed, options) {
      const newPassword = inOneForm(typed);
      if (!isValidMnemonic(phrase))
        throw new AppError('Неверная фраза восстановления', { code: 'wrong-phrase' });
      assertNewPassword(newPassword);
      const keys = await keysFor(c, newPassword, options);
      const recovery = {
        userId: c.userId,
        seedAuth: c.account.seedAuth(phrase),
        ...(keys ? { newAuthKey: keys.authKey } : { newPassword }),
      };
      const reply = await withoutLink(c, async () => {
        const formerToken = c.token ?? undefined;
        const reply = await c._post(RECOVERY_PATH, { ...recovery, formerToken }, false);
        const seedKey = deriveKeyFromPassword(normalizeMnemonic(phrase), c.userId);
        meetKeys(c, openSecret(seedKey, textOr(reply.seedBackup, '')), ownKeys(c));
        enterSession(c, reply, 'known', keys ? 2 : 1);
        return reply;
      });
      // The stored one opens with the forgotten password only. Saved first, since the app may end while it is sent.
      await replaceBackup(c, c.account.credentials(newPassword, keys));
      await c.duties.do('requests');
      const backupStored = !c.unsent.some(({ path }) => path === KEY_BACKUP);
      return { ...reply, backupStored };
    },

    account: {
      seedAuth: (phrase) =>
        bytesToHex(sha256(utf8(`tarvesk-seedauth|${c.userId}|${normalizeMnemonic(phrase)}`))),
    },
  } satisfies Partial<AccountMembers> & { account: Partial<Account> };
}
