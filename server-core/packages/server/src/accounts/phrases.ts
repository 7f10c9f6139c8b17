/**
 * Which recovery phrase opens an account. The last one that a login has set which had been there for a week: a thief with such a
 * device and the password can't be told from the owner. One of a newer login is on trial for a week, in which the one before it
 * opens as well.
 */
import { AppError, DAY_MS } from '@tarvesk/basics';
import { listOf, parseJson } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import { endOfWait, type PhraseCredential } from '../store/index.ts';
import type { CredentialRecord } from './password.ts';
import { aliveLogin } from './settled-login.ts';

const WEEK_MS = 7 * DAY_MS;
/** As many logins of a thief would have to set one each before the owner's is forgotten. */
const MAX_FORMER = 3;

interface Phrase extends PhraseCredential {
  /** The account's keys, sealed under the phrase. */
  readonly backup: unknown;
}

export function createPhrases(needs: Pick<Services, 'store' | 'now'>) {
  const { store, now } = needs;
  const keyOf = (userId: string) => `phrase:${userId}` as const;
  const isWithin = (ms: number, at?: number) => endOfWait(store, at, ms) > now();
  const tooNew = (text: string, since: number) =>
    new AppError(text, {
      status: 403,
      code: 'phrase-too-new',
      details: { availableAt: endOfWait(store, since) },
    });
  /** In a new account everything is the owner's. */
  const isOnTrial = ({ by, at }: PhraseCredential) => by !== undefined && isWithin(WEEK_MS, at);

  const sinceOf = ({ by = 0, since = by }: PhraseCredential) => since;
  const isOfNewLogin = (phrase: PhraseCredential, ms = WEEK_MS) =>
    Math.abs((phrase.at ?? 0) - sinceOf(phrase)) < ms;
  /**
   * The other devices have a day to hear of what a new login has set. Until then only an old one can use it, which wakes it: not that
   * on which it was made without the password, or a minute there would be enough to take the account.
   */
  const isAsleep = (phrase: PhraseCredential) =>
    !phrase.cameBack && isOfNewLogin(phrase, DAY_MS) && isWithin(DAY_MS, phrase.at);
  /** Made without the password: by anybody who held the device for a minute, whatever its login says. */
  const isUnproven = ({ since, at }: PhraseCredential) => since !== undefined && since === at;

  /** The present one, and those before it back to the last that is on trial no more. */
  function phrasesOf(userId: string): Phrase[] {
    const present = store.getSeedCred(userId);
    if (!present) return [];
    const former = listOf(parseJson(store._meta(keyOf(userId)) || '[]')) as Phrase[];
    const all = [{ ...present, backup: store.getSeedBackup(userId) }, ...former];
    const last = all.findIndex((phrase) => !isOnTrial(phrase));
    return last < 0 ? all : all.slice(0, last + 1);
  }

  function save(userId: string, [present, ...former]: readonly Phrase[]): void {
    if (present) {
      const { backup, ...credential } = present;
      store.putSeedBackup(userId, backup);
      store.setSeedCred(userId, credential);
    } else store.setSeedCred(userId, null);
    store._meta(keyOf(userId), JSON.stringify(former.slice(-MAX_FORMER)));
  }

  /** The newest one that is kept. False: it does so anyway. */
  function holdAgain(userId: string, isKept: (phrase: Phrase) => boolean): boolean {
    const phrases = phrasesOf(userId);
    const held = phrases.findIndex(isKept);
    if (held === 0 || phrases.length === 0) return false;
    save(userId, held < 0 ? [] : phrases.slice(held));
    return true;
  }

  return {
    /**
     * Without the password a new login makes none, and nobody replaces one that holds. One that was made so, and opens nothing yet,
     * the owner can replace: it may be somebody else's, or its words were lost.
     */
    assertFirst(userId: string, token: string): void {
      const refuse = (text: string) => new AppError(text, { status: 403, code: 'password-required' });
      const present = store.getSeedCred(userId);
      if (present && !(isUnproven(present) && isAsleep(present)))
        throw refuse('Фраза уже включена. Чтобы заменить её, подтвердите паролем (обновите приложение)');
      if (isWithin(DAY_MS, aliveLogin(needs, token).createdAt))
        throw refuse(
          'Включить фразу можно с устройства, вошедшего больше суток назад, или подтвердив паролем',
        );
    },

    /**
     * Gives until when the one before it opens the account as well. Call it in a transaction. Made without the password it may be
     * anybody's who held the device for a minute: it counts as that of a new login.
     */
    set(
      userId: string,
      token: string,
      phrase: CredentialRecord & { backup: unknown },
      isProven: boolean,
    ): number | undefined {
      const { id = 0, createdAt = 0 } = store.getToken(token) ?? {};
      const at = now();
      const since = isProven ? createdAt : at;
      const isNewAccount = isWithin(DAY_MS, store.getAccount(userId)?.createdAt);
      // Either may be a thief's: that of the older login stays behind the other, unless it was made without the password.
      const isLeft = (other: Phrase) => sinceOf(other) < since && !isUnproven(other);
      const before = phrasesOf(userId).filter((other) => !isOnTrial(other) || isLeft(other));
      save(userId, [{ ...phrase, at, ...(!isNewAccount && { by: id, since }) }, ...before]);
      return this.opening(userId).length > 1 ? now() + WEEK_MS : undefined;
    },

    /**
     * Those that open the account for a login that was there `since`: behind a phrase that a new login has set this week also the
     * one before it. Where it had come back with that one, somebody else has seen it: it opens for nobody younger.
     */
    opening(userId: string, since = now()): Phrase[] {
      const phrases = phrasesOf(userId);
      const last = phrases.findIndex((phrase) => !isOfNewLogin(phrase));
      const isSeen = ({ cameBack }: Phrase, i: number) =>
        cameBack && (cameBack.by ?? cameBack.since) === phrases[i - 1]?.by && cameBack.since < since;
      return phrases.filter((phrase, i) => (last < 0 || i <= last) && !isSeen(phrase, i));
    },

    /**
     * The present phrase has just opened the account for this login; throws if it may not yet. Somebody may have photographed
     * it: an older device that has come back with it has a day to replace it, in which it opens for no younger one.
     */
    noteOpened(userId: string, token: string): void {
      const phrase = store.getSeedCred(userId);
      if (!phrase) return;
      const { id: by = 0, createdAt: since = 0 } = store.getToken(token) ?? {};
      const { cameBack, at = 0 } = phrase;
      const isNew = isWithin(DAY_MS, since);
      if ((isNew || by === phrase.by) && isAsleep(phrase))
        throw tooNew('Новая фраза откроет аккаунт через сутки после того, как её создали', at);
      if (cameBack && isWithin(DAY_MS, cameBack.at) && since > cameBack.since)
        throw tooNew(
          'Пароль сегодня уже сменили по фразе на другом устройстве: войдите с новым паролем',
          cameBack.at,
        );
      if (!isNew) store.setSeedCred(userId, { ...phrase, cameBack: { at: now(), by, since } });
    },

    /**
     * Takes back what others have set this week: the last one holds again that is kept by its setter or its own hash. A login of
     * this week may be a thief's, and ends only those of others like it: the owner may have nothing else.
     */
    takeBack(userId: string, kept: number | string): boolean {
      const isNew = typeof kept === 'number' && isWithin(WEEK_MS, kept);
      const isKept = (phrase: Phrase) =>
        kept === phrase.hash ||
        (kept === phrase.by && (!isUnproven(phrase) || phrase.cameBack?.by === kept)) ||
        (isNew && !isOfNewLogin(phrase));
      return holdAgain(userId, (phrase) => !isOnTrial(phrase) || isKept(phrase));
    },

    /** Takes back what opens nothing yet and was set by a login that has ended. */
    takeBackAsleep: (userId: string, isEnded: (by?: number) => boolean): boolean =>
      holdAgain(userId, (phrase) => !isAsleep(phrase) || !isEnded(phrase.by)),
  };
}
