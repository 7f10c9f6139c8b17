/** Tries the envelopes that wait for their key again, and asks for the keys they need. */
import { DAY_MS } from '../../util/timers.ts';
import type { EpochApi } from '../types/api-epoch.ts';
import type { Client } from '../types/client.ts';
import type { ClientEvent } from '../types/events.ts';
import type { PendingEnvelope } from '../types/state.ts';
import { addWaiting } from './waiting-list.ts';

/** By then the owner of the key no longer answers. */
const GIVE_UP_MS = 30 * DAY_MS;
/** An envelope that waited longer is shown without a sound. */
const LATE_MS = 120_000;

type Needs = Pick<
  Client,
  'ek' | '_ekOpened' | '_ekNow' | '_decodeEnvelope' | '_ekRequest' | '_emit' | '_markSeen' | '_track'
>;
type WaitingApi = Pick<EpochApi, '_ekOpened' | '_ekPend' | '_ekRetryPending' | '_ekRequestPendingAll'>;

export function waitingEnvelopes(c: Needs): WaitingApi {
  function show(event: ClientEvent, entry: PendingEnvelope): void {
    const { env, seq, at, srvAt } = entry;
    // An edit bears its message's id, which may itself be still to come.
    if (!env.edit) c._markSeen(env);
    const shown = {
      ...event,
      ...(env.edit && { kind: 'edit' }),
      ...(seq && { seq }),
      at: srvAt,
      ...(c._ekNow() - at > LATE_MS && { _catchup: true }),
    } as ClientEvent;
    // The homeserver has forgotten it, so the state keeps it until the host has stored the text.
    c._ekOpened.add(entry);
    c._track({ seq, p: c._emit(shown), stored: () => c._ekOpened.delete(entry) });
  }

  /** False when the entry is gone already: a share that opens retries the list itself. */
  function take(entry: PendingEnvelope): boolean {
    const place = c.ek.pending.indexOf(entry);
    if (place >= 0) c.ek.pending.splice(place, 1);
    return place >= 0;
  }

  return {
    _ekOpened: new Set(),

    _ekPend(env, seq, srvAt = null) {
      addWaiting(c.ek, { env, seq, at: c._ekNow(), srvAt });
    },

    _ekRetryPending(owner = null) {
      const now = c._ekNow();
      for (const entry of [...c.ek.pending]) {
        if (owner && entry.env.from !== owner) continue;
        if (now - entry.at > GIVE_UP_MS) {
          take(entry);
          continue;
        }
        const event = c._decodeEnvelope(entry.env, true);
        if (event.error || !take(entry) || event._ignore) continue;
        show(event, entry);
      }
    },

    _ekRequestPendingAll() {
      const missing = new Map(
        c.ek.pending.flatMap(({ env }) => (env.ek ? [[`${env.from}|${env.ek.id}`, env] as const] : [])),
      );
      for (const { from, ek } of missing.values()) if (ek) void c._ekRequest(from, ek.id);
    },
  };
}
