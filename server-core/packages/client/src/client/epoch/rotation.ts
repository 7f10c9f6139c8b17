/** Which own epoch key is used for sending, and when the next one is made. */
import { ekNewKey } from '@tarvesk/crypto';
import { DAY_MS } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { EpochKey } from '../types/keys.ts';
import type { EpochKeys } from './types.ts';

/** Age of the current key at which its successor is made and shared. */
export const EK_ROTATE_MS = 3 * DAY_MS;
/** Age of the current key at which its successor takes over. */
export const EK_ACTIVE_MS = 5 * DAY_MS;

type Needs = Pick<Client, 'ek' | 'epoch' | 'delivery'>;
type RotationApi = Pick<EpochKeys, 'now' | 'ensure' | 'rotate' | 'current' | 'keysToShare'>;

export function rotation(c: Needs): RotationApi {
  function add(createdAt: number, activeAt: number): void {
    c.epoch.addMine([{ ...ekNewKey(), createdAt, activeAt }]);
    // Peers who miss it ask for it later: after a crash nobody would have it.
    void c.delivery.commits.saved();
  }

  /** One that was made while the clock was ahead will not take over for years. */
  const hasSuccessor = (current: EpochKey, now: number): boolean =>
    c.ek.mine.some(
      ({ createdAt, activeAt }) => createdAt > current.createdAt && activeAt <= now + EK_ACTIVE_MS,
    );

  return {
    now: () => Date.now(),

    async ensure() {
      if (c.ek.v2At > 0) return c.epoch.rotate();
      c.ek.v2At = c.epoch.now();
      // Peers hold the older keys underived and could read what others are sent under them.
      return c.epoch.rotate(c.ek.mine.length > 0);
    },

    rotate(force = false) {
      const now = c.epoch.now();
      const current: EpochKey | null = c.epoch.current();
      if (force || !current) {
        add(now, now);
      } else if (now - current.createdAt >= EK_ROTATE_MS && !hasSuccessor(current, now)) {
        add(now, Math.max(now, current.createdAt + EK_ACTIVE_MS));
      }
      return c.epoch.current();
    },

    // Every device of the account must come to the same choice: the list is sorted by time, then by id.
    current: () => c.ek.mine.findLast(({ activeAt }) => activeAt <= c.epoch.now()) ?? null,

    keysToShare() {
      const current = c.epoch.current();
      return current ? c.ek.mine.slice(c.ek.mine.indexOf(current)) : [];
    },
  };
}
