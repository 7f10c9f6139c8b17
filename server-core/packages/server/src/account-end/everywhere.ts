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
 * How long another homeserver must say that an account has ended. Its answer may be a mistake, and what is ended here
 * doesn't come back.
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
  /** Whether the account has ended for sure. Another homeserver must have said so for days. */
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
    // An owner may have chosen other trustees meanwhile, and refuses the answer. Then there is no duty left to decline.
    await Promise.allSettled(owners.map((owner) => legacy.answer(userId, { owner, action: 'decline' })));
    if (state === 'user-deleted') await handover.leaveLocal(userId, { wish: () => undefined });
  }

  return {
    /**
     * Looks for ended accounts among all who own rooms here, are signed in to websites or are trustees. Nothing changes
     * for users whose homeserver doesn't answer.
     */
    async lookForEnded(): Promise<void> {
      const duties = Map.groupBy(store.trustees(), ({ trustee }) => trustee);
      const known = new Set([...store.ownersHere(), ...duties.keys()]);
      // Users of one homeserver are asked about one after the other. If the homeserver is silent, only the first
      // question waits for an answer.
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
