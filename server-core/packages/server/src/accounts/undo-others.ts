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
  return undone;
}

/**
 * What new logins of a user had prepared and have ended since, before it took effect: a phrase, and as an administrator the
 * deletion of users, who are let in again, and of old messages. It is told: somebody may have wanted it.
 */
export function undoEnded(needs: Pick<Services, 'store' | 'rules' | 'now'>, by: string): void {
  const { store, rules, now } = needs;
  const at = now();
  if (createPhrases(needs).takeBack(by)) store.pushWarning(by, { event: 'phrase-refused', at });
  const isUndone = (deletion: Partial<PendingDeletion>) =>
    deletion.byAdmin === by && !(store.hasLogin(by, deletion.by) && rules.isAdminUser(by));
  if (isUndone(fieldsOf(parseJson(store._meta('admin:shorter') ?? '')))) store._meta('admin:shorter', '');
  for (const userId of store.dueDeletions(Number.MAX_SAFE_INTEGER)) {
    if (!isUndone(store.getAccount(userId)?.deletion ?? {})) continue;
    store._updateAccount(userId, { deletion: null });
    for (const each of [by, userId])
      store.pushWarning(each, { event: 'delete-cancelled', deleteAt: null, name: userId, at });
  }
}
