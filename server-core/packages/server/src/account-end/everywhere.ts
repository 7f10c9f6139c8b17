/** Accounts that have ended, here or on another homeserver, keep no sign-ins at websites, no rooms and no duties on this one. */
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
  legacy,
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

  async function lookAfter(userId: string, owners: readonly string[]): Promise<void> {
    const state = await delivery.accountState(userId);
    if (state === undefined || !isSure(userId, isGoneCode(state))) return;
    store.endSignIns(userId);
    // An owner may have chosen others meanwhile.
    await Promise.allSettled(owners.map((owner) => legacy.answer(userId, { owner, action: 'decline' })));
    if (state === 'user-deleted') await handover.leaveLocal(userId, { wish: () => undefined });
  }

  return {
    /** Looks after everybody who owns rooms, is signed in to websites or is a trustee. A silent homeserver changes nothing. */
    async lookForEnded(): Promise<void> {
      const duties = Map.groupBy(store.trustees(), ({ trustee }) => trustee);
      const known = new Set([...store.ownersHere(), ...duties.keys()]);
      // Together those of a silent one cost a single wait.
      const byDomain = Map.groupBy(known, rules.domainOf);
      for (const userId of [...byDomain.values()].flat()) {
        await nextTurn();
        if (isEnding()) return;
        await lookAfter(
          userId,
          (duties.get(userId) ?? []).map(({ owner }) => owner),
        );
      }
    },
  };
}
