/**
 * Asks the homeserver one question. A connection may die without a word, for example when a phone leaves its Wi-Fi. So after a
 * while of silence the question is asked once more, if that does no harm.
 */
import { repeat } from '../../util/timers.ts';
import { isAnswered } from '../realtime/heartbeat.ts';
import type { Client } from '../types/client.ts';
import type { Pulse } from './body.ts';
import { timeoutError } from './request-error.ts';
import type { Net, Question } from './types.ts';

const LOOK_MS = 1500;
/**
 * The pending question is looked at every `LOOK_MS`. When a look comes later than this, the device has slept; a busy device is
 * late by less.
 */
const LATE_MS = 3000;
/** After so many usual round-trip times without an answer the line is suspect. */
const STUCK_TRIPS = 4;
/** How many bytes a millisecond moves, at least, on a line that isn't suspect. */
const SUSPECT_RATE = 8;
/**
 * A question from before the present live link has probably gone down with the old line. After this silence it is asked again.
 */
const STRANDED_MS = 3000;
/**
 * After this silence a question is asked again, since its connection may be dead. The homeserver itself may wait five seconds
 * for another homeserver, so this is a little longer.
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

    /**
     * Ends the first try, and asks again. Browsers open few connections to one server, and a dead one would block the
     * new try.
     */
    function beginAnew(): void {
      over.abort();
      over = new AbortController();
      begin();
    }

    /** Whether the question has probably gone down with its connection. The homeserver may also be slow. */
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
      // After a phone has slept, this look comes late, and before the answers that have arrived are read. So no single
      // look counts as more than half of the time-out.
      const quietMs = Math.min(now - Math.max(heardAt, lookedAt), limitMs / 2);
      silentMs = heardAt > lookedAt ? quietMs : silentMs + quietMs;
      lookedAt = now;
      // A question that began on a dead line has a longer time-out. Once there is a new link, the usual one counts.
      const patienceMs = askedAt < openedAt ? Math.min(limitMs, c.net.timeoutMs(bytes)) : limitMs;
      if (silentMs >= patienceMs) {
        // Several questions may end by the same silence. The time-out grows only once for all of them.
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
