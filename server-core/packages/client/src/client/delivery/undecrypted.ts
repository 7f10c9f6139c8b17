/** Keeps envelopes that their session doesn't open yet: most are only early, and a shown error would stay for good. */
import { alarm } from '../../util/timers.ts';
import { addressOf } from '../messages/sessions.ts';
import { excessOf } from '../state/excess.ts';
import type { Client } from '../types/client.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import { showLate } from './ingest.ts';
import { rowOf } from './rows.ts';
import type { Delivery, Undecrypted } from './types.ts';

const MAX = 200;
const TICK_MS = 2000;
const ATTEMPTS_PER_TICK = 40;
/** Eight seconds at least. Not counted in attempts, which come faster when a sender is found out about, nor by a clock that may be set. */
const GRACE_TICKS = 5;

/** Message ids are the sender's choice: without its name one sender could clear another's message. */
const keyOf = ({ msgId, from }: Pick<ClientEvent, 'msgId' | 'from'>): string => `${msgId}|${from ?? ''}`;

export function undecrypted(c: Client) {
  const timer = alarm();
  let ticks = 0;
  /** One envelope of each device whose messages nothing opens: one new session serves them all. */
  const unreadable = new Map<string, ReceivedEnvelope>();

  const register = ({ seq, queue }: Pick<Undecrypted, 'seq' | 'queue'>, p?: unknown): void =>
    c.delivery.track({ seq, qkind: queue?.[0], qid: queue?.[1], p });

  function tick(): void {
    ticks++;
    if (c.delivery.undecrypted.size > 0) timer.set(TICK_MS, tick);
    c.delivery.retryUndecrypted();
  }

  function end(entry: Undecrypted, event: ClientEvent): void {
    const { env, seq } = entry;
    if (event.error && seq > 0) c.envelopes.markSeen(rowOf(env, seq));
    if (event.error) unreadable.set(addressOf(env.from, env.fromDevice), env);
    register(entry, showLate(c, event, entry));
  }

  function giveUp(entry: Undecrypted): void {
    c.delivery.undecrypted.delete(keyOf(entry.env));
    end(entry, c.inbound.decode(entry.env, true, { at: entry.srvAt }));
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
      const key = keyOf(env);
      const known = c.delivery.undecrypted.get(key);
      if (known) {
        // The host gets a message that it does not have yet as one, in whatever form it opens.
        const isEdit = known.isEdit && arrival.isEdit;
        Object.assign(known, arrival, { isEdit, seq: Math.max(known.seq, seq), srvAt: known.srvAt ?? srvAt });
        return;
      }
      const isMissed = c.delivery.isMissed(srvAt);
      const entry = { ...arrival, tick: ticks, isMissed, lastSig: c.delivery.sessionMark(env) };
      c.delivery.undecrypted.set(key, entry);
      excessOf(c, c.delivery.undecrypted.values(), MAX, ({ env }) => env.from).forEach(giveUp);
      timer.set(TICK_MS, tick);
    },

    retryUndecrypted({ isLastOfStrangers = false } = {}) {
      let attempts = ATTEMPTS_PER_TICK;
      const waiting = [...c.delivery.undecrypted];
      const strangers = c.epoch.strangersAmong(
        isLastOfStrangers ? waiting.map(([, { env }]) => env.from) : [],
      );
      for (const [key, entry] of waiting) {
        const { env } = entry;
        if (!entry.isEdit && c.envelopes.isSeen(env)) {
          c.delivery.passOver(entry);
          continue;
        }
        const signature = c.delivery.sessionMark(env);
        const isLast = ticks - entry.tick >= GRACE_TICKS || strangers.has(env.from);
        // Nothing has changed that could open it, and each attempt may cost a thousand key derivations.
        if (!isLast && (signature === entry.lastSig || attempts-- <= 0)) continue;

        entry.lastSig = signature;
        const event = c.inbound.decode(env, true, { at: entry.srvAt });
        if (event.error && !isLast) continue;
        c.delivery.undecrypted.delete(key);
        end(entry, event);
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
