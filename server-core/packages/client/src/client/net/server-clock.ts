/**
 * Learns the homeserver's clock from its answers. With it, messages from a device whose clock is minutes off still stand in
 * the right place.
 */

import { EARLIEST_NOW } from '@tarvesk/basics';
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
/** When two answers in a row agree by this much, the new difference is right: a clock was set. */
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
      // A reply must not stand above its question. Clocks differ by seconds, or by years after a device was without power. So
      // a new message comes after all that were read, but for those with a wrong date.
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
        // Browsers may hide the `date` header. Then the device's own clock has to do.
        if (Number.isNaN(sample) && Number.isNaN(last)) last = c.skewMs ?? 0;
        if (Number.isNaN(sample)) return;
        const isAgreed = Math.abs(sample - last) < AGREE_MS;
        // The header has whole seconds, and answers take a while: among several differences the highest is the nearest. If
        // each answer changed the clock, two messages could change places.
        last = isAgreed ? Math.max(last, sample) : sample;
        // A homeserver on a small computer tells an old time after a power cut, until it has asked for the right one. New
        // texts would stand among old ones.
        const earliest = Math.max(EARLIEST_NOW, c.heardAt - HOMES_CLOCKS_MS - CLOCKS_MS);
        if (Date.now() + sample < earliest && c.heardAt <= Date.now() + CLOCKS_MS) return;
        const known = c.skewMs ?? 0;
        if (isAgreed && Math.abs(sample - known) > CLOCKS_MS) c.skewMs = last;
        // Apps delete old messages by this clock. A single wrong answer must not move it by months.
        else if (Math.abs(sample - known) < LEAP_MS) c.skewMs = smooth(c.skewMs, last);
      },
    },
  } satisfies Partial<NetMembers> & { net: Partial<Net> };
}
