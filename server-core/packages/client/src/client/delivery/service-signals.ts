/**
 * Joins the calls of a backlog to renew a session, so that there is one for each peer: each costs key requests and a
 * handshake.
 */
import { alarm } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent, EventOf } from '../types/events.ts';
import type { Delivery } from './types.ts';

const SOON_MS = 1500;
const NEXT_PEER_MS = 2500;
const STALE_MS = 120_000;
const WANT_MAX = 100;

type Signal = EventOf<'hs'> | EventOf<'rekey'>;

const isSignal = (event: ClientEvent): event is Signal => event.kind === 'hs' || event.kind === 'rekey';

interface Deferred {
  kind: Signal['kind'];
  readonly from: string;
  readonly fromDevice: string | null;
  readonly want: Set<string>;
}

export function serviceSignals(c: Client): Pick<Delivery, 'deferSignal' | 'flushSignalsLater'> {
  const deferred = new Map<string, Deferred>();
  const timer = alarm();

  function flush(): void {
    const [entry] = deferred.values();
    if (!entry) return;
    const { from, fromDevice, kind, want } = entry;
    const asked = [...want].slice(0, WANT_MAX);
    for (const msgId of asked) want.delete(msgId);
    deferred.delete(from);
    // A peer with more ids waits until all others have had their turn.
    if (want.size > 0) deferred.set(from, entry);
    c.delivery.emit({ from, fromDevice, kind, want: asked, _coalesced: true });
    if (deferred.size > 0) c.delivery.flushSignalsLater(NEXT_PEER_MS);
  }

  return {
    deferSignal(event) {
      if (!isSignal(event) || !event.from || event.from === c.userId) return false;
      const isStale = Boolean(event.at) && c.nowMs() - Number(event.at) > STALE_MS;
      if (c.delivery.isCaughtUp && !isStale && deferred.size === 0) return false;
      const { from, fromDevice = null, kind, want } = event;
      const entry = deferred.get(from) ?? { kind, from, fromDevice, want: new Set() };
      if (kind === 'rekey') entry.kind = kind;
      for (const msgId of want ?? []) entry.want.add(msgId);
      deferred.set(from, entry);
      if (c.delivery.isCaughtUp) c.delivery.flushSignalsLater(SOON_MS);
      return true;
    },

    flushSignalsLater: (ms) => timer.set(ms, flush),
  };
}
