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

export function serverClock(c: Client) {
  let last = Number.NaN;

  return {
    clockSkewMs() {
      const skew = c.skewMs ?? 0;
      return Math.abs(skew) > CLOCKS_MS ? skew : 0;
    },

    nowMs: () => Date.now() + c.clockSkewMs(),

    net: {
      noteDate(response) {
        const sample = Date.parse(response.headers.get('date') ?? '') - Date.now();
        if (Number.isNaN(sample)) return;
        const wasSet =
          Math.abs(sample - last) < AGREE_MS && Math.abs(sample - (c.skewMs ?? sample)) > CLOCKS_MS;
        c.skewMs = wasSet ? sample : smooth(c.skewMs, sample);
        last = sample;
      },
    },
  } satisfies Partial<NetMembers> & { net: Partial<Net> };
}
