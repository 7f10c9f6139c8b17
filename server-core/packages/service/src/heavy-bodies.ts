/**
 * Large bodies of callers who have proved nothing. A signature can only be checked once the body is read and hashed, which
 * costs others the same thread: so one is read at a time, and the next when it was of use or others have had their time.
 * Chunks have no signature, but are many: they wait for room in memory.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { BoundedMap, createTurns, DAY_MS, MIB, within } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { memory } from '@tarvesk/basics/memory';
import { turnOfAddress } from './shared-loop.ts';

/** Smaller ones cost next to nothing. */
export const HEAVY_BYTES = 64 * 1024;
/** As many times as long as reading and hashing took. */
const REST = 4;
/** Names and items in the body of whoever has never been of use: hashing them can't be done in steps. */
const MAX_PARTS = 125_000;
const MAX_NETWORKS = 10_000;
/** Each that waits holds its body. */
const BODIES = { places: 1, maxWaiting: 10_000 };

export type HeavyBodies = ReturnType<typeof createHeavyBodies>;

export function createHeavyBodies() {
  const [inTurn, inTurnOfUseful] = [createTurns(BODIES), createTurns(BODIES)];
  /** Networks whose large bodies were of use lately: they wait for each other only, not for strangers. */
  const useful = new BoundedMap<string, true>({ max: MAX_NETWORKS, ttlMs: DAY_MS });

  return {
    /** For bodies that are read only once there is room: a place is a megabyte. */
    inRoom: createTurns({ places: memory.room / MIB }),

    /** `proved` says that the body was of use. */
    async read<T>(address: string, parse: (maxParts?: number) => T): Promise<{ value: T; proved(): void }> {
      const network = networkOf(address);
      const name = network.join(' ');
      const { promise: proof, resolve: prove } = Promise.withResolvers<void>();
      const read = Promise.withResolvers<T>();
      const isUseful = useful.has(name);
      void (isUseful ? inTurnOfUseful : inTurn)(network, async () => {
        await turnOfAddress(address);
        const startedAt = performance.now();
        try {
          read.resolve(isUseful ? parse() : parse(MAX_PARTS));
        } catch (error) {
          read.reject(error);
        }
        // By then it is hashed, where the key to check it by is at hand.
        await nextTurn();
        await within((performance.now() - startedAt) * REST, proof);
      }).catch(read.reject);
      return {
        value: await read.promise,
        proved() {
          useful.set(name, true);
          prove();
        },
      };
    },
  };
}
