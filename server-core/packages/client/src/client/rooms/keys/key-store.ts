/** The only writer of room keys: one for each epoch of a room or of a closed section. */
import { AppError } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import type { Client } from '../../types/client.ts';
import type { ChannelKeys } from '../../types/state.ts';

/** Epoch in decimal to the key as 64 hex digits. */
export type EpochKeys = Readonly<Record<string, string>>;

/** Stands for the wrapper of a key that the homeserver holds itself. Only a public channel is written under it. */
export const FROM_SERVER = 'server';

export interface KeyStore {
  /** All keys of a room or section; empty when there are none. */
  of(keyRoom: string): EpochKeys;
  get(keyRoom: string, epoch: number): string | null;
  /** Whether any key of it is held. */
  has(keyRoom: string): boolean;
  /** Whether another room, section or epoch has this very key. */
  isElsewhere(keyRoom: string, epoch: string, key: string): boolean;
  /** True when a load should bring the key of this epoch. */
  lacks(keyRoom: string, epoch: string): boolean;
  /**
   * Takes a key from outside; a held one stays. `wrappedBy` is the identity key that made the wrap: nothing is sent
   * under the key until that is known to be an issuer's. `maker`: as an own device knows it.
   */
  put(
    keyRoom: string,
    epoch: string,
    key: unknown,
    wrappedBy?: string,
    newUntil?: number,
    maker?: string,
  ): boolean;
  /**
   * Whoever got a new root before this time may have the key: mostly when it was made. 0: nobody says, as for keys from older
   * clients; infinite when the homeserver itself has told it.
   */
  newUntil(keyRoom: string, epoch: number): number;
  /**
   * Makes the key of an epoch that this device has just opened, and has the host save it at once. Raises when there is one:
   * a homeserver that names an old epoch would have its texts lost.
   */
  create(keyRoom: string, epoch: number, newUntil?: number): string;
  /** The identity key that wrapped it; null for keys that need no proof any more. */
  unprovenWrapper(keyRoom: string, epoch: number): string | null;
  /** Which other user has given it; null also for keys that were proven by an earlier version. */
  maker(keyRoom: string, epoch: number): string | null;
  /** It was given by this user, who may. Null, by nobody who may: another wrap may replace the key. */
  judge(keyRoom: string, epoch: number, maker: string | null): void;
  /** Whether the key opened a text that was sealed under this epoch. */
  tried(keyRoom: string, epoch: number, hasOpened: boolean): void;
  /**
   * It has failed and never opened anything: any participant of a shared-key group may have given it. Another one takes its
   * place, and nothing is sent under it.
   */
  isDoubtful(keyRoom: string, epoch: number): boolean;
}

const EPOCH = /^[1-9]\d{0,14}$/;
const KEY = /^[0-9a-f]{64}$/i;

const isKeyOf = (epoch: string, key: unknown): key is string =>
  EPOCH.test(epoch) && typeof key === 'string' && KEY.test(key);

/** Their ids come from outside: none may reach a prototype. */
const emptyKeys = (): ChannelKeys => Object.create(null);

/** Keys from saved states, without those that can open nothing. Where two states differ the first one counts. */
export function mergedKeys(...states: readonly (ChannelKeys | null | undefined)[]): ChannelKeys {
  const merged = emptyKeys();
  for (const [keyRoom, keys] of states.flatMap((state) => Object.entries(state ?? {}))) {
    const sound = Object.entries(keys ?? {}).filter(([epoch, key]) => isKeyOf(epoch, key));
    merged[keyRoom] = { ...Object.fromEntries(sound), ...merged[keyRoom] };
  }
  return merged;
}

export function keyStore(c: Client): KeyStore {
  /** Wraps of nobody who may issue the key. */
  const refused = new Set<string>();
  /** Keys that have opened something, or were made here. */
  const good = new Set<string>();
  const doubtful = new Set<string>();
  /** Keys that the homeserver itself has told. */
  const open = new Set<string>();
  /** Who wrapped it; two who give the same key are not both wrong. */
  const givenBy = new Map<string, string | undefined>();
  const nameOf = (keyRoom: string, epoch: string | number): string => `${keyRoom} ${epoch}`;

  function keysOf(keyRoom: string): Record<string, string> {
    c.channelKeys[keyRoom] ??= {};
    return c.channelKeys[keyRoom];
  }

  return {
    // Frames may name rooms that do not exist: asking leaves nothing in the saved state.
    of: (keyRoom) => c.channelKeys[keyRoom] ?? {},
    get: (keyRoom, epoch) => c.channelKeys[keyRoom]?.[epoch] ?? null,
    has: (keyRoom) => Object.keys(c.channelKeys[keyRoom] ?? {}).length > 0,
    isElsewhere: (keyRoom, epoch, key) =>
      Object.entries(c.channelKeys).some(([room, keys]) =>
        Object.entries(keys).some(
          ([name, held]) => held === key && nameOf(room, name) !== nameOf(keyRoom, epoch),
        ),
      ),
    lacks(keyRoom, epoch) {
      const name = nameOf(keyRoom, epoch);
      return !c.channelKeys[keyRoom]?.[epoch] || refused.has(name) || doubtful.has(name);
    },

    put(keyRoom, epoch, key, wrappedBy, newUntil = 0, maker = undefined) {
      const name = nameOf(keyRoom, epoch);
      const held = c.channelKeys[keyRoom]?.[epoch];
      if (!isKeyOf(epoch, key)) return false;
      if (wrappedBy === FROM_SERVER && (held ?? key) === key) open.add(name);
      if (wrappedBy === undefined && held === key) {
        c._unprovenKeys.delete(name);
        if (maker) c._keyMakers.set(name, maker);
      }
      const isOtherWrap = refused.has(name) && wrappedBy !== c._unprovenKeys.get(name);
      const isOtherKey = doubtful.has(name) && held !== key;
      if (held && !isOtherWrap && !isOtherKey) {
        if (held === key && wrappedBy !== givenBy.get(name)) doubtful.delete(name);
        return false;
      }
      refused.delete(name);
      doubtful.delete(name);
      givenBy.set(name, wrappedBy);
      if (wrappedBy !== FROM_SERVER) open.delete(name);
      keysOf(keyRoom)[epoch] = key;
      c._newUntil.set(name, newUntil);
      if (wrappedBy === undefined) c._unprovenKeys.delete(name);
      else c._unprovenKeys.set(name, wrappedBy);
      if (maker) c._keyMakers.set(name, maker);
      else c._keyMakers.delete(name);
      return true;
    },

    create(keyRoom, epoch, newUntil = Date.now()) {
      if (c.channelKeys[keyRoom]?.[epoch])
        throw new AppError(`Ключ эпохи ${epoch} уже есть`, { code: 'conflict' });
      const key = randomHex(32);
      keysOf(keyRoom)[epoch] = key;
      good.add(nameOf(keyRoom, epoch));
      c._newUntil.set(nameOf(keyRoom, epoch), newUntil);
      // Nobody else has the key yet: a crash now would leave an epoch that no one can read.
      void c.delivery.commits.saved();
      return key;
    },

    newUntil(keyRoom, epoch) {
      const name = nameOf(keyRoom, epoch);
      return open.has(name) ? Number.POSITIVE_INFINITY : (c._newUntil.get(name) ?? 0);
    },

    unprovenWrapper: (keyRoom, epoch) => c._unprovenKeys.get(nameOf(keyRoom, epoch)) ?? null,

    tried(keyRoom, epoch, hasOpened) {
      const name = nameOf(keyRoom, epoch);
      if (hasOpened) {
        good.add(name);
        doubtful.delete(name);
      } else if (!good.has(name)) {
        doubtful.add(name);
      }
    },
    isDoubtful: (keyRoom, epoch) => doubtful.has(nameOf(keyRoom, epoch)),

    maker: (keyRoom, epoch) => c._keyMakers.get(nameOf(keyRoom, epoch)) ?? null,

    judge(keyRoom, epoch, maker) {
      const name = nameOf(keyRoom, epoch);
      if (maker === null) {
        refused.add(name);
        return;
      }
      // It may have been refused while nobody could tell who had wrapped it.
      refused.delete(name);
      c._unprovenKeys.delete(name);
      if (maker !== c.userId) c._keyMakers.set(name, maker);
    },
  };
}
