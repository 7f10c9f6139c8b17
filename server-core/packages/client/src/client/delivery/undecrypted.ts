/** Keeps envelopes that do not open yet: most are only early, and a shown error would stay for good. */
import { BoundedMap } from '@tarvesk/basics';
import { repeat } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { ReceivedEnvelope } from '../types/envelope.ts';
import type { ClientEvent } from '../types/events.ts';
import { isMessageLike } from './emit.ts';
import { asEdit } from './rows.ts';
import type { Delivery, Undecrypted } from './types.ts';

const MAX = 200;
const TICK_MS = 2000;
const ATTEMPTS_PER_TICK = 40;
/** Eight seconds at least. Not counted in attempts, which come faster when others' keys arrive, nor by a clock that may be set. */
const GRACE_TICKS = 5;
/** The homeserver sends a row again until everything before it is acknowledged. */
const GIVEN_UP_MAX = 1000;

/** Message ids are the sender's choice: without its name one sender could clear another's message. */
const keyOf = (msgId: string, from: string | null | undefined): string => `${msgId}|${from ?? ''}`;
const usesEpochKeys = ({ ek, kind }: ReceivedEnvelope): boolean => Boolean(ek) || kind === 'ek-share';

export function undecrypted(c: Client) {
  let ticks = 0;
  let isRetrying = false;
  /** A share opened on the way: what stands before it may open now too, and comes first. */
  let mustRestart = false;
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

  function dress(event: ClientEvent, { extra, seq, catchup }: Undecrypted): ClientEvent {
    const dressed = Object.assign(extra ? asEdit(c, event) : event, seq > 0 && { seq }) as ClientEvent;
    if (catchup && isMessageLike(dressed)) dressed._catchup = true;
    return dressed;
  }

  function open(entry: Undecrypted, event: ClientEvent): void {
    const { env, extra, srvAt } = entry;
    const shown = dress(event, entry);
    shown.at ??= srvAt;
    if (!extra) c.envelopes.markSeen(env);
    register(entry, c.delivery.emit(shown));
    c.messages.confirm(shown);
  }

  /** From now on it is part of the saved state, so the homeserver may forget it. */
  function waitForKey(entry: Pick<Undecrypted, 'env' | 'seq' | 'srvAt' | 'queue'>): void {
    c.epoch.park(entry.env, entry.seq, entry.srvAt);
    register(entry);
  }

  /** Another copy of the same envelope cannot help: the sender is asked to send the message again. */
  function askForAnother({ from, msgId, kind }: ReceivedEnvelope): void {
    if (msgId && from !== c.userId && kind !== 'hs') c.repair.noteLost(from, msgId);
  }

  function giveUp(entry: Undecrypted, failure: ClientEvent): void {
    if (entry.seq > 0) c.delivery.givenUp.set(entry.seq, true);
    const { env } = entry;
    askForAnother(env);
    unreadable.set(c.messages.addressOf(env.from, env.fromDevice), env);
    // Nobody misses a greeting: the user would see a message that never was one.
    register(entry, env.kind === 'hs' ? null : c.delivery.emit(dress(failure, entry)));
  }

  function renewSessions(): void {
    for (const [addr, { from, fromDevice }] of unreadable) {
      c.repair.renewedAt.delete(addr);
      c.repair.renewSession(from, fromDevice ?? null, null);
    }
    unreadable.clear();
  }

  /** There is no room to wait in. */
  function showAtOnce(entry: Undecrypted): void {
    const { env } = entry;
    const event = c.inbound.decode(env, true, { at: entry.srvAt });
    if (event.error) {
      askForAnother(env);
      c.repair.renewSession(env.from, env.fromDevice ?? null, null);
    }
    const isNothing = event.error && env.kind === 'hs';
    register(entry, isNothing ? null : c.delivery.emit(dress(event, { ...entry, catchup: false })));
  }

  /** The oldest goes on to the saved list, which is shown first when the key comes. */
  function makeRoom(): boolean {
    for (const [key, entry] of c.delivery.undecrypted) {
      if (!usesEpochKeys(entry.env)) continue;
      remove(key);
      waitForKey(entry);
      return true;
    }
    return false;
  }

  function retryAll(): void {
    mustRestart = false;
    let attempts = ATTEMPTS_PER_TICK;
    for (const [key, entry] of [...c.delivery.undecrypted]) {
      const { env } = entry;
      if (!entry.extra && c.envelopes.isSeen(env)) {
        // The host may have it in an earlier form.
        if (env.edit && env.ek) entry.extra = { kind: 'edit' };
        else {
          remove(key);
          register(entry);
          continue;
        }
      }
      const signature = c.delivery.sessionMark(env);
      const isLast = ticks - entry.tick >= GRACE_TICKS;
      // Nothing has changed that could open it, and each attempt may cost a thousand key derivations.
      if (!isLast && signature === entry.lastSig) continue;
      if (!isLast && !usesEpochKeys(env) && attempts-- <= 0) continue;

      entry.lastSig = signature;
      const event = c.inbound.decode(env, true, { at: entry.srvAt });
      if (event.error && !isLast) continue;
      remove(key);
      if (!event.error) open(entry, event);
      else if (usesEpochKeys(env) || event._ek) waitForKey(entry);
      else giveUp(entry, event);
      if (mustRestart) return;
    }
  }

  return {
    undecrypted: new Map(),
    givenUp: new BoundedMap({ max: GIVEN_UP_MAX }),

    keepUndecrypted(msgId, env, extra, seq = 0, at = null, queue) {
      const key = keyOf(msgId, env.from);
      const known = c.delivery.undecrypted.get(key);
      if (known) {
        // The host gets a message that it does not have yet as one, in whatever form it opens.
        if (!extra) known.extra = null;
        Object.assign(known, { env, seq: Math.max(known.seq, seq), srvAt: known.srvAt ?? at });
        if (queue) known.queue = queue;
        return;
      }
      const entry: Undecrypted = {
        env,
        extra,
        tick: ticks,
        srvAt: at,
        catchup: c.delivery.isMissed(at),
        seq,
        ...(queue && { queue }),
        lastSig: '',
      };
      if (c.delivery.undecrypted.size >= MAX && !makeRoom()) {
        if (usesEpochKeys(env)) waitForKey(entry);
        else showAtOnce(entry);
        return;
      }
      entry.lastSig = c.delivery.sessionMark(env);
      c.delivery.undecrypted.set(key, entry);
      c.delivery.retryTimer ??= repeat(TICK_MS, () => {
        ticks++;
        c.delivery.retryUndecrypted();
      });
    },

    retryUndecrypted() {
      mustRestart = true;
      if (isRetrying) return;
      isRetrying = true;
      try {
        while (mustRestart) retryAll();
      } finally {
        isRetrying = false;
        renewSessions();
      }
    },

    clearUndecrypted(msgId, from, byMessage = false) {
      const key = keyOf(msgId, from);
      const entry = c.delivery.undecrypted.get(key);
      // What a session has sealed may be the message itself, and opens only once.
      if (byMessage && entry?.extra && entry.env.ek) return undefined;
      remove(key);
      return entry;
    },

    dropWaiting(isGone) {
      const gone = [...c.delivery.undecrypted].filter(([, entry]) => isGone(entry));
      for (const [key, entry] of gone) {
        remove(key);
        register(entry);
      }
      const left = c.ek.pending.filter((entry) => !isGone(entry));
      const found = gone.length > 0 || left.length < c.ek.pending.length;
      c.ek.pending = left;
      return found;
    },

    sessionMark(env) {
      const { from, fromDevice, to, ek, kind } = env;
      if (ek?.id || kind === 'ek-share') {
        const isOpen = ek?.id && c.epoch.peerKey(from, ek.id, to, 0) !== null;
        return `ek:${isOpen} ${c.epoch.senderKey(from, fromDevice) !== null}`;
      }
      const session = c.sessions.get(c.messages.addressOf(from, fromDevice));
      if (!session) return 'none';
      const { Nr, Ns, DHr, skipped } = session;
      const [high = 0, low = 0] = DHr ?? [];
      return [Nr, Ns, DHr ? high * 256 + low : -1, skipped.size].join(':');
    },
  } satisfies Partial<Delivery>;
}
