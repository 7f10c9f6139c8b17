/** Folds the session-rebuild signals of a backlog into one per peer: each costs key requests and a handshake. */
import { alarm } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent, EventOf } from '../types/events.ts';
import type { DeferredSignal, Delivery } from './types.ts';

const SOON_MS = 1500;
const NEXT_PEER_MS = 2500;
const STALE_MS = 120_000;
const WANT_MAX = 100;

type Signal = EventOf<'hs'> | EventOf<'rekey'>;

const isSignal = (event: ClientEvent): event is Signal => event.kind === 'hs' || event.kind === 'rekey';

export function isDeferred(c: Client, event: ClientEvent): boolean {
  if (!isSignal(event) || event._coalesced || event.from === c.userId) return false;
  const isStale = Boolean(event.at) && c.nowMs() - Number(event.at) > STALE_MS;
  return !c.delivery.isCaughtUp || isStale || c.delivery.deferredSignals.size > 0;
}

export function serviceSignals(c: Client) {
  const timer = alarm();

  function flush(): void {
    const [entry] = c.delivery.deferredSignals.values();
    if (!entry) return;
    const { from, fromDevice, kind, want } = entry;
    const asked = [...want].slice(0, WANT_MAX);
    for (const msgId of asked) want.delete(msgId);
    c.delivery.deferredSignals.delete(from);
    // The rest is asked for when the other peers have had their turn.
    if (want.size > 0) c.delivery.deferredSignals.set(from, entry);
    c.delivery.emit({ from, fromDevice, kind, want: asked, _coalesced: true });
    if (c.delivery.deferredSignals.size > 0) c.delivery.flushSignalsLater(NEXT_PEER_MS);
  }

  return {
    deferredSignals: new Map(),

    deferSignal(event) {
      if (!isSignal(event) || !event.from) return;
      const { from, fromDevice = null, kind, want } = event;
      const entry: DeferredSignal = c.delivery.deferredSignals.get(from) ?? {
        kind,
        from,
        fromDevice,
        want: new Set(),
      };
      if (kind === 'rekey') entry.kind = kind;
      for (const msgId of want ?? []) entry.want.add(msgId);
      c.delivery.deferredSignals.set(from, entry);
      if (c.delivery.isCaughtUp) c.delivery.flushSignalsLater(SOON_MS);
    },

    flushSignalsLater: (ms) => timer.set(ms, flush),
  } satisfies Partial<Delivery>;
}
