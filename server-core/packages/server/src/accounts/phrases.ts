/** Which recovery phrase opens an account. A thief's must not be the last word, so the one that has stood for a week is kept. */
import { DAY_MS } from '@tarvesk/basics';
import { fieldsOf, parseJson } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import type { CredentialRecord } from './password.ts';
import { tokHash } from './tokens.ts';

const WEEK_MS = 7 * DAY_MS;

interface Phrase extends CredentialRecord {
  /** The account's keys, sealed under the phrase. */
  readonly backup: unknown;
}

export function createPhrases({ store, now }: Pick<Services, 'store' | 'now'>) {
  const keyOf = (userId: string) => `phrase:${userId}` as const;
  const isOfThisWeek = (at = 0) => Math.abs(now() - at) < WEEK_MS;

  function present(userId: string): Phrase | null {
    const { salt, hash } = store.getSeedCred(userId) ?? {};
    return salt && hash ? { salt, hash, backup: store.getSeedBackup(userId) } : null;
  }

  function former(userId: string): Phrase | null {
    const { salt, hash, backup } = fieldsOf(parseJson(store._meta(keyOf(userId)) || 'null'));
    return typeof salt === 'string' && typeof hash === 'string' ? { salt, hash, backup } : null;
  }

  function put(userId: string, { backup, ...credential }: Phrase, setBy?: object): void {
    store.putSeedBackup(userId, backup);
    store.setSeedCred(userId, { ...credential, ...setBy });
  }

  return {
    set(userId: string, token: string, phrase: Phrase): void {
      store._tx(() => {
        if (!isOfThisWeek(store.getSeedCred(userId)?.at))
          store._meta(keyOf(userId), JSON.stringify(present(userId)));
        const isNewLogin = isOfThisWeek(store.getToken(token)?.createdAt);
        put(userId, phrase, { at: now(), by: tokHash(token), ...(isNewLogin && { isNewLogin }) });
      });
    },

    /** Those that open the account: beside a phrase that a new login has set this week, also the one before it. */
    opening(userId: string): Phrase[] {
      const { at, isNewLogin } = store.getSeedCred(userId) ?? {};
      const phrases = [present(userId), isNewLogin && isOfThisWeek(at) ? former(userId) : null];
      return phrases.filter((phrase) => phrase !== null);
    },

    /** Takes back a phrase of this week, unless it or the login that set it is to be kept: the one before it holds again. */
    takeBack(userId: string, kept: string): boolean {
      const { at, by, hash } = store.getSeedCred(userId) ?? {};
      if (!isOfThisWeek(at) || kept === by || kept === hash) return false;
      const before = former(userId);
      if (before) put(userId, before);
      else store.setSeedCred(userId, null);
      store._meta(keyOf(userId), '');
      return true;
    },
  };
}
