/** The homeserver's clock, learnt from its replies: a device that is minutes off must not misplace its messages. */
import type { NetApi } from '../types/api-net.ts';
import type { Client } from '../types/client.ts';
import { smooth } from './timeouts.ts';

/** Smaller differences are network jitter and the header's whole seconds. */
const MATTERS_MS = 60_000;

type Needs = Pick<Client, '_srvSkewMs' | 'clockSkewMs'>;

export const serverClock = (c: Needs): Pick<NetApi, '_noteSrvDate' | 'nowMs' | 'clockSkewMs'> => ({
  _noteSrvDate(response) {
    const sample = Date.parse(response.headers.get('date') ?? '') - Date.now();
    if (!Number.isNaN(sample)) c._srvSkewMs = smooth(c._srvSkewMs, sample);
  },
  clockSkewMs() {
    const skew = c._srvSkewMs ?? 0;
    return Math.abs(skew) > MATTERS_MS ? skew : 0;
  },
  nowMs: () => Date.now() + c.clockSkewMs(),
});
