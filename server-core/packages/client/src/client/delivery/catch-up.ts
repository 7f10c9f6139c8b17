/** The window after each connect in which the backlog arrives and the host stays quiet. */
import { after, type Timer } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { DeliveryMembers } from './types.ts';

const OPEN_MS = 3000;
const QUIET_MS = 1500;
/** How often arriving messages move the end of the window: a new timer for each would slow a long backlog. */
const BUMP_MS = 100;
const LONGEST_MS = 15_000;
const SIGNALS_MS = 2000;

type Needs = Pick<
  Client,
  | '_caughtUp'
  | '_cuN'
  | '_cursorFrozen'
  | '_endCatchup'
  | '_flushAcks'
  | '_flushReest'
  | '_log'
  | '_scheduleSvcFlush'
  | '_svcDefer'
  | 'ackSeq'
  | 'cursor'
>;

export function catchUp(c: Needs): Pick<DeliveryMembers, '_markConnecting' | '_bumpCatchup' | '_endCatchup'> {
  let startedAt = 0;
  let ending: Timer | null = null;
  let bumpedAt = 0;

  function endAfter(ms: number): void {
    ending?.stop();
    ending = after(ms, () => c._endCatchup());
  }

  return {
    _markConnecting() {
      c._caughtUp = false;
      startedAt = Date.now();
      bumpedAt = 0;
      endAfter(OPEN_MS);
    },

    _bumpCatchup() {
      if (c._caughtUp) return;
      const now = Date.now();
      if (now - bumpedAt < BUMP_MS) return;
      bumpedAt = now;
      if (now - startedAt > LONGEST_MS) c._endCatchup();
      else endAfter(QUIET_MS);
    },

    _endCatchup() {
      if (c._caughtUp) return;
      c._caughtUp = true;
      const frozen = c._cursorFrozen ? ', курсор заморожен (добор по HTTP)' : '';
      c._log(`[sync] догон завершён: кадров ${c._cuN}, cursor=${c.cursor}, ack=${c.ackSeq ?? '-'}${frozen}`);
      ending?.stop();
      ending = null;
      c._flushAcks();
      c._flushReest();
      if (c._svcDefer.size > 0) c._scheduleSvcFlush(SIGNALS_MS);
    },
  };
}
