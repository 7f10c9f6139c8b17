/** The homeserver's clock, learnt from its replies: a device that is minutes off must not misplace its messages. */

import type { Client } from '../types/client.ts';
import { smooth } from './timeouts.ts';
import type { NetMembers } from './types.ts';

/** Smaller differences are network jitter and the header's whole seconds. */
const MATTERS_MS = 60_000;
/** Two replies in a row that agree so far: the clock was set, and what was learnt before is void. */
const AGREE_MS = 5000;

type Needs = Pick<Client, '_srvSkewMs' | 'clockSkewMs'>;

export function serverClock(c: Needs): Pick<NetMembers, '_noteSrvDate' | 'nowMs' | 'clockSkewMs'> {
  let last = Number.NaN;

  return {
    _noteSrvDate(response) {
      const sample = Date.parse(response.headers.get('date') ?? '') - Date.now();
      if (Number.isNaN(sample)) return;
      const wasSet =
        Math.abs(sample - last) < AGREE_MS && Math.abs(sample - (c._srvSkewMs ?? sample)) > MATTERS_MS;
      c._srvSkewMs = wasSet ? sample : smooth(c._srvSkewMs, sample);
      last = sample;
    },
    clockSkewMs() {
      const skew = c._srvSkewMs ?? 0;
      return Math.abs(skew) > MATTERS_MS ? skew : 0;
    },
    nowMs: () => Date.now() + c.clockSkewMs(),
  };
}
