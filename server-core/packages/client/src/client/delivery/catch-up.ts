/** The time after each connect in which missed messages arrive. The host makes no sounds for them. */
import { isRecent } from '../../util/throttle.ts';
import { alarm } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { Delivery } from './types.ts';

const OPEN_MS = 3000;
const QUIET_MS = 1500;
/** How often arriving messages may prolong this time. A new timer for each message would slow a long backlog. */
const BUMP_MS = 100;
const LONGEST_MS = 15_000;
const SIGNALS_MS = 2000;

export function catchUp(
  c: Client,
): Pick<Delivery, 'markConnecting' | 'prolongCatchUp' | 'endCatchUp' | 'isMissed'> {
  let startedAt = 0;
  /** When the connection began, by the homeserver's clock. */
  let connectedAt = Number.POSITIVE_INFINITY;
  const ending = alarm();
  let bumpedAt = 0;

  function endAfter(ms: number): void {
    ending.stop();
    ending.set(ms, () => c.delivery.endCatchUp());
  }

  return {
    markConnecting() {
      c.delivery.isCaughtUp = false;
      startedAt = Date.now();
      connectedAt = c.net.serverNow();
      bumpedAt = 0;
      endAfter(OPEN_MS);
    },

    // Messages from before the connect count as missed for as long as the inbox is read, even when this time is over.
    isMissed: (at) => (!c.delivery.isCaughtUp || c.delivery.gaps.hasAny) && !(at && at >= connectedAt),

    prolongCatchUp() {
      if (c.delivery.isCaughtUp) return;
      if (isRecent(bumpedAt, BUMP_MS)) return;
      bumpedAt = Date.now();
      if (isRecent(startedAt, LONGEST_MS)) endAfter(QUIET_MS);
      else c.delivery.endCatchUp();
    },

    endCatchUp() {
      if (c.delivery.isCaughtUp) return;
      c.delivery.isCaughtUp = true;
      const frozen = c._cursorFrozen ? ', курсор заморожен (добор по HTTP)' : '';
      c._log(
        `[sync] догон завершён: кадров ${c.link.connection.burst}, cursor=${c.cursor}, ack=${c.ackSeq ?? '-'}${frozen}`,
      );
      ending.stop();
      c.messages.flushConfirmations();
      void c.duties.do('requests');
      c.repair.renewDeferred();
      void c.duties.do('lostMessages');
      c.delivery.flushSignalsLater(SIGNALS_MS);
    },
  };
}
