/** The homeserver's clock, learnt from its replies: a device that is minutes off must not misplace its messages. */

import { EARLIEST_NOW } from '@tarvesk/basics';
import type { Client } from '../types/client.ts';
import { smooth } from './timeouts.ts';
import type { Net, NetMembers } from './types.ts';

/**
 * How far a device's idea of the time may honestly be off, and change between two looks: smaller differences are network jitter
 * and the header's whole seconds.
 */
export const CLOCKS_MS = 60_000;
/** Homeservers whose clocks differ by more don't talk to each other. */
export const HOMES_CLOCKS_MS = 600_000;
/** Two replies in a row that agree by this much show that a clock was set. What was learnt before is void then. */
const AGREE_MS = 5000;
const LEAP_MS = 3_600_000;

export function serverClock(c: Client) {
  let last = Number.NaN;
  const now = (): number => Date.now() + c.clockSkewMs();

  return {
    clockSkewMs() {
      const skew = c.skewMs ?? 0;
      return Math.abs(skew) > CLOCKS_MS ? skew : 0;
    },

    nowMs() {
      const time = now();
      // An answer must not stand above its question, though clocks differ by seconds, or by years after a device was without
      // power. So new messages come after all that were read, unless those were dated wrongly.
      const isBehind = time <= c.heardAt && !(c.heardAt > Date.now() + last + CLOCKS_MS);
      return isBehind ? c.heardAt + 1 : time;
    },

    net: {
      serverNow: () => Date.now() + (Number.isNaN(last) ? (c.skewMs ?? 0) : last),

      follow(writtenAt) {
        const latest = Math.max(now(), Date.now()) + CLOCKS_MS;
        if (writtenAt > latest) return;
        c.heardAt = c.heardAt > latest ? writtenAt : Math.max(c.heardAt, writtenAt);
      },

      noteDate(response) {
        const sample = Date.parse(response.headers.get('date') ?? '') - Date.now();
        // Browsers may hide the header: the device's own clock has to do.
        if (Number.isNaN(sample) && Number.isNaN(last)) last = c.skewMs ?? 0;
        if (Number.isNaN(sample)) return;
        const isAgreed = Math.abs(sample - last) < AGREE_MS;
        // The header says whole seconds, and answers take their time: the highest value is the nearest. With each one's own, two
        // messages could change places.
        last = isAgreed ? Math.max(last, sample) : sample;
        // A small computer that was without power tells an old time at first: new texts would stand among old ones.
        const earliest = Math.max(EARLIEST_NOW, c.heardAt - HOMES_CLOCKS_MS - CLOCKS_MS);
        if (Date.now() + sample < earliest && c.heardAt <= Date.now() + CLOCKS_MS) return;
        const known = c.skewMs ?? 0;
        if (isAgreed && Math.abs(sample - known) > CLOCKS_MS) c.skewMs = last;
        // Apps delete old messages by this clock: a single wrong answer must not move it by months.
        else if (Math.abs(sample - known) < LEAP_MS) c.skewMs = smooth(c.skewMs, last);
      },
    },
  } satisfies Partial<NetMembers> & { net: Partial<Net> };
}
