/**
 * Cleans up after accounts that have ended, here or on another homeserver. It ends their sign-ins at websites and their
 * duties as trustees, and hands on their rooms.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { DAY_MS } from '@tarvesk/basics';
import { isGoneCode } from '@tarvesk/wire';
import type { RoomHandover } from './rooms.ts';
import type { AccountEndNeeds } from './types.ts';

/**
 * Another homeserver has to say for so long that an account has ended. The answer bears no signature, and what is ended
 * by mistake doesn't come back.
 */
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
  /** Whether the user's account has ended for sure: his homeserver has said so for days. */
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
    // An owner who has chosen other trustees meanwhile refuses the answer. Then there is nothing left to decline.
    await Promise.allSettled(owners.map((owner) => legacy.answer(userId, { owner, action: 'decline' })));
    if (state === 'user-deleted') await handover.leaveLocal(userId, { wish: () => undefined });
  }

  return {
    /**
     * Asks about everybody who owns rooms here, is signed in to websites or is a trustee. Nothing changes for users
     * whose homeserver doesn't answer.
     */
    async lookForEnded(): Promise<void> {
      const duties = Map.groupBy(store.trustees(), ({ trustee }) => trustee);
      const known = new Set([...store.ownersHere(), ...duties.keys()]);
      // The users of one homeserver follow each other. If it is silent, only the question about the first one waits.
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
