/** What logins that are thrown out have prepared against the account's owner ends with them. */
import { fieldsOf, parseJson } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import type { AccountRecord, PendingDeletion } from '../store/index.ts';
import { createPhrases } from './phrases.ts';

/** Told to the owner: he may have wanted it himself, on another device. */
export type Undone = NonNullable<AccountRecord['undone']>[number];

/**
 * `kept`: the id of the login that stays, or the hash of the phrase that has just opened the account. Call it in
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
  if (createPhrases(needs).takeBack(userId, kept)) {
    undone.push('phrase');
    // It may have been the owner's, from another device: he must not rely on it.
    store.pushWarning(userId, { event: 'phrase-refused', at: needs.now() });
  }
  takeBackDeletions(needs, userId, (by) => by !== kept);
  return undone;
}

/** What an administrator's login had prepared, by its id: users are let in again, and old messages stay. */
export function takeBackDeletions(
  { store, now }: Pick<Services, 'store' | 'now'>,
  admin: string,
  isEnded: (by?: number) => boolean,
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
