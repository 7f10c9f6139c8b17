/** What logins that are thrown out have prepared against the account's owner ends with them. */
import { fieldsOf, parseJson } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import type { AccountRecord, PendingDeletion } from '../store/index.ts';
import { createPhrases } from './phrases.ts';

/** Told to the owner: he may have wanted it himself, on another device. */
export type Undone = NonNullable<AccountRecord['undone']>[number];

/**
 * `kept`: since when the login was there that stays, or the hash of the phrase that has just opened the account. Call it in
 * one transaction with the end of the other logins.
 */
export function undoOthers(
  needs: Pick<Services, 'store' | 'now'>,
  userId: string,
  kept: number | string,
): Undone[] {
  const { store } = needs;
  const undone: Undone[] = [];
  const { deletion } = store.getAccount(userId) ?? {};
  if (deletion && deletion.by !== kept) {
    store._updateAccount(userId, { deletion: null });
    undone.push('deletion');
  }
  if (createPhrases(needs).takeBack(userId, kept)) undone.push('phrase');
  takeBackDeletions(needs, userId, (by) => by !== kept);
  return undone;
}

/** `isEnded` tells it of a login by the time since when it was there. */
type IsEnded = (by?: number) => boolean;

/**
 * What new logins of a user had prepared that end, before it took effect: a phrase, and as an administrator the deletion of
 * users. It is told: somebody may have wanted it.
 */
export function undoEnded(needs: Pick<Services, 'store' | 'now'>, userId: string, isEnded: IsEnded): void {
  if (createPhrases(needs).takeBackAsleep(userId, isEnded))
    needs.store.pushWarning(userId, { event: 'phrase-refused', at: needs.now() });
  takeBackDeletions(needs, userId, isEnded);
}

/** Users are let in again, and old messages stay. */
export function takeBackDeletions(
  { store, now }: Pick<Services, 'store' | 'now'>,
  admin: string,
  isEnded: IsEnded,
): void {
  const isUndone = ({ byAdmin, by }: Partial<PendingDeletion>) => byAdmin === admin && isEnded(by);
  if (isUndone(fieldsOf(parseJson(store._meta('admin:shorter') ?? '')))) store._meta('admin:shorter', '');
  for (const userId of store.shutOutBy(admin)) {
    if (!isUndone(store.getAccount(userId)?.deletion ?? {})) continue;
    store._updateAccount(userId, { deletion: null });
    for (const each of [admin, userId])
      store.pushWarning(each, { event: 'delete-cancelled', deleteAt: null, name: userId, at: now() });
  }
}
