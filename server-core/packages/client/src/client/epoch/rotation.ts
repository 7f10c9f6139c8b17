/** Which own epoch key is used for sending, and when the next one is made. */
import { ekNewKey } from '@tarvesk/crypto';
import { DAY_MS } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { EpochKey } from '../types/keys.ts';
import type { EpochMembers } from './types.ts';

/** Age of the current key at which its successor is made and shared. */
export const EK_ROTATE_MS = 3 * DAY_MS;
/** Age of the current key at which its successor takes over. */
export const EK_ACTIVE_MS = 5 * DAY_MS;

type Needs = Pick<Client, 'ek' | '_ekNow' | '_ekAddMine' | '_ekCurrent' | '_ekNewest' | '_ekRotate'>;
type RotationApi = Pick<
  EpochMembers,
  '_ekEnsure' | '_ekRotate' | '_ekCurrent' | '_ekNewest' | '_ekKeysToShare'
>;

export function rotation(c: Needs): RotationApi {
  const add = (createdAt: number, activeAt: number): number =>
    c._ekAddMine([{ ...ekNewKey(), createdAt, activeAt }]);

  return {
    async _ekEnsure() {
      if (c.ek.v2At > 0) return c._ekRotate();
      c.ek.v2At = c._ekNow();
      // Peers hold the older keys underived and could read what others are sent under them.
      return c._ekRotate(c.ek.mine.length > 0);
    },

    _ekRotate(force = false) {
      const now = c._ekNow();
      const current: EpochKey | null = c._ekCurrent();
      if (force || !current) {
        add(now, now);
      } else if (
        now - current.createdAt >= EK_ROTATE_MS &&
        (c._ekNewest()?.createdAt ?? 0) <= current.createdAt
      ) {
        add(now, Math.max(now, current.createdAt + EK_ACTIVE_MS));
      }
      return c._ekCurrent();
    },

    // Every device of the account must come to the same choice: the list is sorted by time, then by id.
    _ekCurrent: () => c.ek.mine.findLast(({ activeAt }) => activeAt <= c._ekNow()) ?? null,
    _ekNewest: () => c.ek.mine.at(-1) ?? null,

    _ekKeysToShare() {
      const current = c._ekCurrent();
      return current ? c.ek.mine.slice(c.ek.mine.indexOf(current)) : [];
    },
  };
}
