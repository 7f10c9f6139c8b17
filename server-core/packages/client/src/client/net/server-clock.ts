/** The homeserver's clock, learnt from its replies: a device that is minutes off must not misplace its messages. */

import type { Client } from '../types/client.ts';
import { smooth } from './timeouts.ts';
import type { Net, NetMembers } from './types.ts';

/**
 * How far a device's idea of the time may honestly be off, and change between two looks: smaller differences are network jitter
 * and the header's whole seconds.
 */
export const CLOCKS_MS = 60_000;
/** Two replies in a row that agree so far: the clock was set, and what was learnt before is void. */
const AGREE_MS = 5000;
const LEAP_MS = 3_600_000;

export function serverClock(c: Client) {
  let last = Number.NaN;
  /** When the latest message was written that this device has seen. */
  let latest = 0;
  const now = (): number => Date.now() + c.clockSkewMs();
  const isNear = (time: number): boolean => time < now() + CLOCKS_MS;

  return {
    clockSkewMs() {
      const skew = c.skewMs ?? 0;
      return Math.abs(skew) > CLOCKS_MS ? skew : 0;
    },

    // Clocks of friends differ by seconds: who answers at once must not stand above the question.
    nowMs: () => Math.max(now(), isNear(latest) ? latest + 1 : 0),

    net: {
      follow(writtenAt) {
        if (isNear(writtenAt)) latest = isNear(latest) ? Math.max(latest, writtenAt) : writtenAt;
      },

      noteDate(response) {
        const sample = Date.parse(response.headers.get('date') ?? '') - Date.now();
        if (Number.isNaN(sample)) return;
        const known = c.skewMs ?? 0;
        const isAgreed = Math.abs(sample - last) < AGREE_MS;
        last = sample;
        if (isAgreed && Math.abs(sample - known) > CLOCKS_MS) c.skewMs = sample;
        // Hosts delete by this clock: a single wrong answer must not move it by months.
        else if (Math.abs(sample - known) < LEAP_MS) c.skewMs = smooth(c.skewMs, sample);
      },
    },
  } satisfies Partial<NetMembers> & { net: Partial<Net> };
}
