/**
 * Messages that don't open yet. Most have come too early: what renews the sender's session is still on its way.
 * - Each message waits for at least eight seconds. Meanwhile nothing behind it is confirmed, so the homeserver keeps it too.
 * - Every two seconds, messages are tried again whose session has changed.
 * - A message that still doesn't open is shown as unreadable. Its device gets a new session, and is asked to send it again.
 */
import { alarm } from '../../util/timers.ts';
import { addressOf } from '../messages/sessions.ts';
import type { Client } from '../types/client.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import { showLate } from './ingest.ts';
import { rowOf } from './rows.ts';
import type { Delivery, Undecrypted } from './types.ts';

const MAX = 200;
const TICK_MS = 2000;
const ATTEMPTS_PER_TICK = 40;
/**
 * How many ticks a message waits. Attempts can't be counted, since they come faster when a sender's keys become known,
 * and a clock may be set.
 */
const GRACE_TICKS = 5;

/** A waiting message is named by id and sender. Senders choose the ids, and one could otherwise clear another's message. */
const keyOf = ({ msgId, from }: Pick<ClientEvent, 'msgId' | 'from'>): string => `${msgId}|${from ?? ''}`;

export function undecrypted(c: Client) {
  const timer = alarm();
  let ticks = 0;
  /** One envelope of each device that sent something unreadable. A single new session serves all that such a device sent. */
  const unreadable = new Map<string, ReceivedEnvelope>();

  const register = ({ seq, queue }: Undecrypted, p?: unknown): void =>
    c.delivery.track({ seq, qkind: queue?.[0], qid: queue?.[1], p });

  function tick(): void {
    ticks++;
    if (c.delivery.undecrypted.size > 0) timer.set(TICK_MS, tick);
    c.delivery.retryUndecrypted();
  }

  const decode = ({ env, srvAt }: Undecrypted): ClientEvent => c.inbound.decode(env, true, { at: srvAt });

  /** Shows the message, opened or not: from now on the homeserver may forget it. */
  function end(entry: Undecrypted, event: ClientEvent): void {
    const { env, seq } = entry;
    c.delivery.undecrypted.delete(keyOf(env));
    if (event.error) {
      if (seq > 0) c.envelopes.markSeen(rowOf(env, seq));
      unreadable.set(addressOf(env.from, env.fromDevice), env);
    }
    register(entry, showLate(c, event, entry));
  }

  function renewSessions(): void {
    for (const [addr, { from, fromDevice }] of unreadable) {
      c.repair.renewedAt.delete(addr);
      c.repair.renewSession(from, fromDevice ?? null, null);
    }
    unreadable.clear();
  }

  return {
    undecrypted: new Map(),

    keepUndecrypted(arrival) {
      const { env, srvAt, seq } = arrival;
      const waiting = c.delivery.undecrypted;
      const known = waiting.get(keyOf(env));
      if (known) {
        // The host doesn't have this message yet. It gets a message, even when only the edit opens.
        const isEdit = known.isEdit && arrival.isEdit;
        Object.assign(known, arrival, { isEdit, seq: Math.max(known.seq, seq), srvAt: known.srvAt ?? srvAt });
        return;
      }
      const isMissed = c.delivery.isMissed(srvAt);
      waiting.set(keyOf(env), { ...arrival, isMissed, since: ticks, triedWith: c.delivery.sessionMark(env) });
      const [oldest] = waiting.values();
      if (oldest && waiting.size > MAX) end(oldest, decode(oldest));
      timer.set(TICK_MS, tick);
    },

    retryUndecrypted() {
      let attempts = ATTEMPTS_PER_TICK;
      for (const entry of [...c.delivery.undecrypted.values()]) {
        const { env } = entry;
        if (!entry.isEdit && c.envelopes.isSeen(env)) {
          c.delivery.passOver(entry);
          continue;
        }
        const session = c.delivery.sessionMark(env);
        const isLast = ticks - entry.since >= GRACE_TICKS;
        // A message is tried again only after a change of its session. Each attempt may cost a thousand key
        // derivations, and the same session gives the same result.
        if (!isLast && (session === entry.triedWith || attempts-- <= 0)) continue;

        entry.triedWith = session;
        const event = decode(entry);
        if (!event.error || isLast) end(entry, event);
      }
      renewSessions();
    },

    clearUndecrypted(message) {
      const key = keyOf(message);
      const entry = c.delivery.undecrypted.get(key);
      c.delivery.undecrypted.delete(key);
      return entry?.isEdit ? undefined : entry;
    },

    passOver(entry) {
      c.delivery.undecrypted.delete(keyOf(entry.env));
      register(entry);
    },

    sessionMark(env) {
      const session = c.sessions.get(addressOf(env.from, env.fromDevice));
      if (!session) return 'none';
      const { Nr, Ns, DHr, skipped } = session;
      const [high = 0, low = 0] = DHr ?? [];
      return [Nr, Ns, DHr ? high * 256 + low : -1, skipped.size].join(':');
    },
  } satisfies Partial<Delivery>;
}
