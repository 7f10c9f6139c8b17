/**
 * One question to the homeserver. Its connection may die without a word: after a while it is asked once more, if that does no
 * harm.
 */
import { repeat } from '../../util/timers.ts';
import { isAnswered } from '../realtime/heartbeat.ts';
import type { Client } from '../types/client.ts';
import type { Pulse } from './body.ts';
import { timeoutError } from './request-error.ts';
import type { Net, Question } from './types.ts';

const LOOK_MS = 1500;
/** A look that comes later than this shows that the device slept. Less is a busy device. */
const LATE_MS = 3000;
/** An answer that takes longer makes the line suspect. */
const STUCK_TRIPS = 4;
/** Bytes in a millisecond. */
const SUSPECT_RATE = 8;
/** Once a new link stands, an older question without an answer has probably gone down with the line. */
const STRANDED_MS = 3000;
/**
 * After this silence the question is asked again. The connection may be dead, or the homeserver busy: it waits five seconds
 * itself for another one that is silent.
 */
const UNSURE_MS = 5500;

export const asking = (c: Client): Pick<Net, 'answerTo'> => ({
  async answerTo<Answer>({ ask, bytes = 0, isRepeatable = false }: Question<Answer>) {
    const limitMs = c.net.timeoutMs(bytes);
    const base = c.net.timeoutBaseMs;
    const stuckMs = Math.max(LOOK_MS, STUCK_TRIPS * (c.net.rttMs ?? 0)) + bytes / SUSPECT_RATE;
    let over = new AbortController();
    const pulse: Pulse = { at: performance.now() };
    const { promise, resolve, reject } = Promise.withResolvers<Answer>();
    const since = Date.now();
    let looks = 1;
    const hasSlept = (): boolean => Date.now() - since > looks * LOOK_MS + LATE_MS;
    let running = 0;
    let askedAt = 0;
    let lookedAt = pulse.at;
    let silentMs = 0;
    let isDoubted = false;

    function begin(): void {
      running++;
      askedAt = performance.now();
      ask(over.signal, pulse, hasSlept)
        .finally(() => running--)
        .then(resolve, (error) => running === 0 && reject(error));
    }

    /** Browsers open few connections to one server: dead ones would keep the new question waiting. */
    function beginAnew(): void {
      over.abort();
      over = new AbortController();
      begin();
    }

    /** Whether the question has probably gone down with its connection, and the homeserver isn't slow. */
    function isLost(): boolean {
      const { connection, openedAt = 0 } = c.link;
      if (askedAt < openedAt) return silentMs > STRANDED_MS;
      const isSilent = isDoubted && !isAnswered(connection);
      c.link.doubt();
      isDoubted = true;
      return running < 2 && (isSilent || silentMs > UNSURE_MS);
    }

    function look(): void {
      looks++;
      const { openedAt = 0 } = c.link;
      const now = performance.now();
      const heardAt = Math.max(pulse.at, openedAt);
      // A phone that slept looks late, and before it reads what has come meanwhile.
      const quietMs = Math.min(now - Math.max(heardAt, lookedAt), limitMs / 2);
      silentMs = heardAt > lookedAt ? quietMs : silentMs + quietMs;
      lookedAt = now;
      // A question from before the present link gets the usual patience again: on the dead line it had grown.
      const patienceMs = askedAt < openedAt ? Math.min(limitMs, c.net.timeoutMs(bytes)) : limitMs;
      if (silentMs >= patienceMs) {
        // Questions that one silence ends together widen it once.
        if (c.net.timeoutBaseMs === base) c.net.widenTimeout();
        reject(timeoutError(limitMs));
      } else if (silentMs >= stuckMs && isLost() && isRepeatable) {
        if (askedAt < openedAt) beginAnew();
        else begin();
      }
    }

    const watch = repeat(Math.min(LOOK_MS, limitMs), look);
    begin();
    try {
      return await promise;
    } finally {
      watch.stop();
      if (running > 0) over.abort();
    }
  },
});
