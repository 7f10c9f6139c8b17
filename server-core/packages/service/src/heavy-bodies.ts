/**
 * Reads large bodies of callers who have not yet proved who they are. A signature can be checked only once the body is
 * read and hashed, and meanwhile all other requests wait. So one body is read at a time, and the next one follows when
 * the last has proved useful, or after a pause. Chunks of the drive, which come in crowds, wait for room in memory.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { BoundedMap, createTurns, DAY_MS, MIB, within } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';
import { memory } from '@tarvesk/basics/memory';
import { turnOfAddress } from './shared-loop.ts';

/** From this size on a body takes long enough to hold up other requests. */
export const HEAVY_BYTES = 64 * 1024;
/** How long the pause after a body is, as a multiple of the time that reading and hashing took. */
const REST = 4;
/** The most names and items in a body from a network that never sent a useful one: hashing can't be interrupted. */
const MAX_PARTS = 125_000;
const MAX_NETWORKS = 10_000;
/** The number of waiting requests is limited, since each holds its body in memory. */
const BODIES = { places: 1, maxWaiting: 10_000 };

export type HeavyBodies = ReturnType<typeof createHeavyBodies>;

export function createHeavyBodies() {
  const [inTurn, inTurnOfUseful] = [createTurns(BODIES), createTurns(BODIES)];
  /** Networks that have sent a useful large body within a day. They wait only for each other, not for strangers. */
  const useful = new BoundedMap<string, true>({ max: MAX_NETWORKS, ttlMs: DAY_MS });

  return {
    /** A line for bodies that are read only once memory has room for them. Each place in it is a megabyte. */
    inRoom: createTurns({ places: memory.room / MIB }),

    /** `proved` is to be called when the body was useful, such as by a valid signature. */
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
        // Until the next turn of the event loop the body is hashed to check its signature. That time counts as well.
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
