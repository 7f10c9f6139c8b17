/**
 * Large bodies of callers who have proved nothing. A signature can only be checked once the body is read and hashed, which
 * costs others the same thread: whoever causes that in vain waits ten times as long before his network may do it again.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { BoundedMap } from '@tarvesk/basics';

/** Smaller ones cost next to nothing. */
export const HEAVY_BYTES = 64 * 1024;
/** Hashing a body takes about twice as long as reading it: after so long others have had as much of the thread. */
const REST = 3;
const PAUSE_IN_VAIN = 10 * REST;
const MAX_NETWORKS = 100_000;
const MAX_PAUSE_MS = 60_000;
/** A pause may become shorter while somebody waits for its end. */
const LOOK_MS = 50;

export type HeavyBodies = ReturnType<typeof createHeavyBodies>;

export function createHeavyBodies(now = () => performance.now()) {
  /** Until when. */
  const pauses = new BoundedMap<string, number>({ max: MAX_NETWORKS, ttlMs: MAX_PAUSE_MS, now });
  const left = (network: string): number => (pauses.get(network) ?? 0) - now();

  return {
    /**
     * Reads a body when its network's pause is over. After `proved` only a short rest is left of the pause that this one
     * has caused.
     */
    async read<T>(network: string, parse: () => T) {
      // Each that was let in has set a new pause before the next one looks.
      for (let ms = left(network); ms > 0; ms = left(network)) await sleep(Math.min(ms, LOOK_MS));
      const startedAt = now();
      let waived = 0;
      try {
        return {
          value: parse(),
          proved() {
            pauses.set(network, (pauses.get(network) ?? 0) - waived);
            waived = 0;
          },
        };
      } finally {
        const took = Math.min(MAX_PAUSE_MS / PAUSE_IN_VAIN, now() - startedAt);
        waived = took * (PAUSE_IN_VAIN - REST);
        pauses.set(network, now() + took * PAUSE_IN_VAIN);
      }
    },
  };
}
