/**
 * Learns the homeserver's clock from its answers. With it, messages from a device whose clock is minutes off still stand in
 * the right place.
 */

import type { Client } from '../types/client.ts';
import { smooth } from './timeouts.ts';
import type { Net, NetMembers } from './types.ts';

/**
 * Differences between the clocks of device and homeserver count only above this. Smaller ones come from slow answers and from
 * the whole seconds of the `date` header.
 */
export const CLOCKS_MS = 60_000;
/** Homeservers whose clocks differ by more don't talk to each other. */
export const HOMES_CLOCKS_MS = 600_000;

export const serverClock = (c: Client) =>
  ({
    clockSkewMs() {
      const skew = c.skewMs ?? 0;
      return Math.abs(skew) > CLOCKS_MS ? skew : 0;
    },

    nowMs() {
      const time = Date.now() + c.clockSkewMs();
      // A new message gets a later time than all that were read. Else a reply would stand above its question on a
      // computer whose clock is half a minute behind.
      const isBehind = time <= c.heardAt && c.heardAt <= time + CLOCKS_MS;
      return isBehind ? c.heardAt + 1 : time;
    },

    net: {
      serverNow: () => Date.now() + (c.skewMs ?? 0),

      follow(writtenAt) {
        if (writtenAt <= c.nowMs() + CLOCKS_MS) c.heardAt = Math.max(c.heardAt, writtenAt);
      },

      noteDate(response) {
        const sample = Date.parse(response.headers.get('date') ?? '') - Date.now();
        if (!Number.isNaN(sample)) c.skewMs = smooth(c.skewMs, sample);
      },
    },
  }) satisfies Partial<NetMembers> & { net: Partial<Net> };
