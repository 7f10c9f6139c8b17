/** Keeps envelopes that their session doesn't open yet: most are only early, and a shown error would stay for good. */
import { repeat } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import { isMessageLike } from './emit.ts';
import { asEdit, rowOf } from './rows.ts';
import type { Delivery, Undecrypted } from './types.ts';

const MAX = 200;
const TICK_MS = 2000;
const ATTEMPTS_PER_TICK = 40;
/** Eight seconds at least. Not counted in attempts, which come faster when a sender is found out about, nor by a clock that may be set. */
const GRACE_TICKS = 5;

/** Message ids are the sender's choice: without its name one sender could clear another's message. */
const keyOf = ({ msgId, from }: Pick<ClientEvent, 'msgId' | 'from'>): string => `${msgId}|${from ?? ''}`;

/** What opened, or was given up, after it had waited. */
export function lateEvent(
  c: Client,
  event: ClientEvent,
  { seq, srvAt, isMissed }: { seq: number; srvAt: number | null; isMissed?: boolean },
  isEdit: boolean,
): ClientEvent {
  const late = Object.assign(isEdit ? asEdit(c, event) : event, seq > 0 && { seq }) as ClientEvent;
  late.at = srvAt ?? late.at;
  if (isMissed && isMessageLike(late)) late._catchup = true;
  return late;
}

export function undecrypted(c: Client) {
  let ticks = 0;
  /** One envelope of each device whose messages nothing opens: one new session serves them all. */
  const unreadable = new Map<string, ReceivedEnvelope>();

  const register = ({ seq, queue }: Pick<Undecrypted, 'seq' | 'queue'>, p?: unknown): void =>
    c.delivery.track({ seq, qkind: queue?.[0], qid: queue?.[1], p });

  function remove(key: string): void {
    c.delivery.undecrypted.delete(key);
    if (c.delivery.undecrypted.size > 0) return;
    c.delivery.retryTimer?.stop();
    c.delivery.retryTimer = null;
  }

  function open(entry: Undecrypted, event: ClientEvent): void {
    const shown = lateEvent(c, event, entry, entry.isEdit);
    if (!entry.isEdit) c.envelopes.markSeen(entry.env);
    register(entry, c.delivery.emit(shown));
    c.messages.confirm(shown);
  }

  function giveUp(entry: Undecrypted, failure: ClientEvent): void {
    if (entry.seq > 0) c.envelopes.markSeen(rowOf(entry.env, entry.seq));
    const { env } = entry;
    const { from, fromDevice, msgId, kind } = env;
    unreadable.set(c.messages.addressOf(from, fromDevice), env);
    // Nobody misses a greeting: the user would see a message that never was one.
    const isMissed = kind !== 'hs';
    // Another copy of the same envelope cannot help.
    if (isMissed && msgId) c.repair.noteLost(from, msgId);
    register(entry, isMissed ? c.delivery.emit(lateEvent(c, failure, entry, entry.isEdit)) : null);
  }

  /** Shown as it is now. */
  const end = (entry: Undecrypted, event: ClientEvent): void => (event.error ? giveUp : open)(entry, event);

  function renewSessions(): void {
    for (const [addr, { from, fromDevice }] of unreadable) {
      c.repair.renewedAt.delete(addr);
      c.repair.renewSession(from, fromDevice ?? null, null);
    }
    unreadable.clear();
  }

  return {
    undecrypted: new Map(),

    keepUndecrypted(late) {
      const { env, srvAt, seq } = late;
      const key = keyOf(env);
      const known = c.delivery.undecrypted.get(key);
      if (known) {
        // The host gets a message that it does not have yet as one, in whatever form it opens.
        const isEdit = known.isEdit && late.isEdit;
        Object.assign(known, late, { isEdit, seq: Math.max(known.seq, seq), srvAt: known.srvAt ?? srvAt });
        return;
      }
      const isMissed = c.delivery.isMissed(srvAt);
      const entry = { ...late, tick: ticks, isMissed, lastSig: c.delivery.sessionMark(env) };
      if (c.delivery.undecrypted.size >= MAX) {
        end(entry, c.inbound.decode(env, true, { at: srvAt }));
        return;
      }
      c.delivery.undecrypted.set(key, entry);
      c.delivery.retryTimer ??= repeat(TICK_MS, () => {
        ticks++;
        c.delivery.retryUndecrypted();
      });
    },

    retryUndecrypted() {
      let attempts = ATTEMPTS_PER_TICK;
      for (const [key, entry] of [...c.delivery.undecrypted]) {
        const { env } = entry;
        if (!entry.isEdit && c.envelopes.isSeen(env)) {
          c.delivery.passOver(entry);
          continue;
        }
        const signature = c.delivery.sessionMark(env);
        const isLast = ticks - entry.tick >= GRACE_TICKS;
        // Nothing has changed that could open it, and each attempt may cost a thousand key derivations.
        if (!isLast && (signature === entry.lastSig || attempts-- <= 0)) continue;

        entry.lastSig = signature;
        const event = c.inbound.decode(env, true, { at: entry.srvAt });
        if (event.error && !isLast) continue;
        remove(key);
        end(entry, event);
      }
      renewSessions();
    },

    clearUndecrypted(message) {
      const key = keyOf(message);
      const entry = c.delivery.undecrypted.get(key);
      remove(key);
      return entry?.isEdit ? undefined : entry;
    },

    passOver(entry) {
      remove(keyOf(entry.env));
      register(entry);
    },

    sessionMark(env) {
      const session = c.sessions.get(c.messages.addressOf(env.from, env.fromDevice));
      if (!session) return 'none';
      const { Nr, Ns, DHr, skipped } = session;
      const [high = 0, low = 0] = DHr ?? [];
      return [Nr, Ns, DHr ? high * 256 + low : -1, skipped.size].join(':');
    },
  } satisfies Partial<Delivery>;
}
