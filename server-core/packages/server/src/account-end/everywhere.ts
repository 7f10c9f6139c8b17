/** Accounts that have ended, here or on another homeserver, keep no sign-ins at websites and no rooms on this one. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { DAY_MS } from '@tarvesk/basics';
import { isGoneCode } from '@tarvesk/wire';
import type { RoomHandover } from './rooms.ts';
import type { AccountEndNeeds } from './types.ts';

/** The answer bears no signature, and over plain HTTP anybody on the way can give it once: nothing brings back what it ends. */
const SURE_AFTER_MS = 3 * DAY_MS;

export function createEverywhere({
  store,
  rules,
  delivery,
  handover,
  now,
  isEnding,
}: AccountEndNeeds & { handover: RoomHandover }) {
  /** Whether the user's homeserver has said the same for days. */
  function isSure(userId: string, isGone: boolean): boolean {
    if (rules.isLocal(userId)) return isGone;
    const key = `ended:${userId}` as const;
    const since = Number(store._meta(key));
    if (isGone !== since > 0) store._meta(key, isGone ? String(now()) : '');
    return isGone && since > 0 && now() - since >= SURE_AFTER_MS;
  }

  async function lookAfter(userId: string): Promise<void> {
    const state = await delivery.accountState(userId);
    if (state === undefined || !isSure(userId, isGoneCode(state))) return;
    store.endSignIns(userId);
    if (state === 'user-deleted') await handover.leaveLocal(userId, { wish: () => undefined });
  }

  return {
    /** Looks after everybody who owns rooms or is signed in to websites. A silent homeserver changes nothing. */
    async lookForEnded(): Promise<void> {
      // Together those of a silent one cost a single wait.
      const byDomain = Map.groupBy(store.ownersHere(), rules.domainOf);
      for (const userId of [...byDomain.values()].flat()) {
        await nextTurn();
        if (isEnding()) return;
        await lookAfter(userId);
      }
    },
  };
}
