/** What logins that are thrown out have prepared against the account's owner ends with them. */
import { DAY_MS } from '@tarvesk/basics';
import { fieldsOf, parseJson } from '@tarvesk/wire';
import type { Services } from '../services.ts';
import { endOfWait, type PendingDeletion } from '../store/index.ts';
import type { AccountNeeds } from './needs.ts';
import { createPhrases } from './phrases.ts';
import { warnDevices } from './warn-devices.ts';

/** A thief chooses for how many people his texts are. */
const MAX_NAMES = 200;
/** What a phone has left in its first days, and is signed out years later, is the owner's. */
const FOUND_OUT_MS = 30 * DAY_MS;

/**
 * Tells the owner of it: he may have wanted it himself, on another device. `kept`: the id of the login that stays, or the hash of
 * the phrase that has just opened the account. Call it in one transaction with the end of the other logins, and after it.
 */
export function undoOthers(needs: AccountNeeds, userId: string, kept: number | string): void {
  const { store } = needs;
  const { deletion } = store.getAccount(userId) ?? {};
  if (deletion && deletion.by !== kept) {
    store._updateAccount(userId, { deletion: null });
    warnDevices(needs, userId, { event: 'delete-cancelled', deleteAt: null });
  }
  if (createPhrases(needs).takeBack(userId, kept)) warnDevices(needs, userId, { event: 'phrase-refused' });
  takeBackDeletions(store, userId, (by) => by !== kept);
  takeBackTexts(needs, userId, (by) => !store.hasLogin(userId, by));
}

/** Or who was thrown out would go on writing in the user's name. */
export function takeBackTexts(needs: AccountNeeds, userId: string, isEnded: (by: number) => boolean): void {
  const { store } = needs;
  // By the text's time: a stolen phone that was thrown out and comes back keeps the id of its old login.
  const isSuspect = (by: number, madeAt: number) =>
    isEnded(by) && endOfWait(store, Math.max(by, madeAt), FOUND_OUT_MS) > store.now();
  const peers = new Set(store.endScheduledBy(userId, isSuspect));
  const name = [...peers].join(', ').slice(0, MAX_NAMES);
  if (peers.size > 0) warnDevices(needs, userId, { event: 'texts-cancelled', name });
}

/**
 * What somebody had prepared as an administrator: users are let in again, and old messages stay. All of it goes with his rights,
 * and with a login, by its id, what that one had prepared.
 */
export function takeBackDeletions(
  store: Services['store'],
  admin: string,
  isEnded: (by?: number) => boolean = () => true,
): void {
  const isUndone = ({ byAdmin, by }: Partial<PendingDeletion>) => byAdmin === admin && isEnded(by);
  if (isUndone(fieldsOf(parseJson(store._meta('admin:shorter') ?? '')))) store._meta('admin:shorter', '');
  for (const userId of store.shutOutBy(admin)) {
    if (!isUndone(store.getAccount(userId)?.deletion ?? {})) continue;
    store._updateAccount(userId, { deletion: null });
    for (const each of [admin, userId])
      store.pushWarning(each, { event: 'delete-cancelled', deleteAt: null, name: userId, at: store.now() });
  }
}
