/** Folds the session-rebuild signals of a backlog into one per peer: each costs key requests and a handshake. */
import { after, type Timer } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent, EventOf } from '../types/events.ts';
import type { DeferredSignal, DeliveryMembers } from './types.ts';

const SOON_MS = 1500;
const NEXT_PEER_MS = 2500;
const STALE_MS = 120_000;
const WANT_MAX = 100;

type Signal = EventOf<'hs'> | EventOf<'rekey'>;
type Needs = Pick<
  Client,
  '_caughtUp' | '_deferSvc' | '_emit' | '_flushSvc' | '_scheduleSvcFlush' | '_svcDefer' | 'userId'
>;
type SignalApi = Pick<DeliveryMembers, '_svcDefer' | '_deferSvc' | '_scheduleSvcFlush' | '_flushSvc'>;

const isSignal = (event: ClientEvent): event is Signal => event.kind === 'hs' || event.kind === 'rekey';

export function isDeferred(
  c: Pick<Needs, '_caughtUp' | '_svcDefer' | 'userId'>,
  event: ClientEvent,
): boolean {
  if (!isSignal(event) || event._coalesced || event.from === c.userId) return false;
  const isStale = Boolean(event.at) && Date.now() - Number(event.at) > STALE_MS;
  return !c._caughtUp || isStale || c._svcDefer.size > 0;
}

export function serviceSignals(c: Needs): SignalApi {
  let timer: Timer | null = null;

  return {
    _svcDefer: new Map(),

    _deferSvc(event) {
      if (!isSignal(event) || !event.from) return;
      const { from, fromDevice = null, kind, want } = event;
      const entry: DeferredSignal = c._svcDefer.get(from) ?? { kind, from, fromDevice, want: new Set() };
      if (kind === 'rekey') entry.kind = kind;
      for (const msgId of want ?? []) entry.want.add(msgId);
      c._svcDefer.set(from, entry);
      if (c._caughtUp) c._scheduleSvcFlush(SOON_MS);
    },

    _scheduleSvcFlush(ms) {
      if (timer) return;
      timer = after(ms, () => {
        timer = null;
        c._flushSvc();
      });
    },

    _flushSvc() {
      const [entry] = c._svcDefer.values();
      if (!entry) return;
      const { from, fromDevice, kind, want } = entry;
      const asked = [...want].slice(0, WANT_MAX);
      for (const msgId of asked) want.delete(msgId);
      c._svcDefer.delete(from);
      // The rest is asked for when the other peers have had their turn.
      if (want.size > 0) c._svcDefer.set(from, entry);
      c._emit({ from, fromDevice, kind, want: asked, _coalesced: true });
      if (c._svcDefer.size > 0) c._scheduleSvcFlush(NEXT_PEER_MS);
    },
  };
}
