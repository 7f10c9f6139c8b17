/** Keeps the room keys, one for each epoch of a room or closed section. Nothing else writes them. */
import { AppError } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { isFields } from '@tarvesk/wire';
import type { Client } from '../../types/client.ts';
import type { SavedRoomKeys } from '../../types/state.ts';
import { afterTry, better, FROM_SERVER, type HeldKey, unprovenWrapper } from './held-key.ts';
import type { RoomKey } from './sealed-object.ts';

/** Epoch in decimal to the key as 64 hex digits. */
export type EpochKeys = Readonly<Record<string, string>>;

export interface KeyStore {
  /** Rooms and sections of which a key is held. */
  names(): string[];
  /** All keys of a room or section; empty when there are none. */
  of(keyRoom: string): EpochKeys;
  get(keyRoom: string, epoch: number): string | null;
  /** A key with what this device knows of it. */
  held(keyRoom: string, epoch: number): HeldKey | null;
  /** Keys that certainly come from somebody who may give them, the oldest first. */
  proven(keyRoom: string): RoomKey[];
  /** Whether any key of the room or section is held. */
  has(keyRoom: string): boolean;
  /** Whether another room, section or epoch has this very key. */
  isElsewhere(keyRoom: string, epoch: string, key: string): boolean;
  /** Whether a key has to be loaded: none is held for this epoch, or only a doubtful or refused one. */
  lacks(keyRoom: string, epoch: string): boolean;
  /**
   * Tells the homeserver which keys it need not send: those from `before` to `after`, except `gaps`. All members ask at
   * once after a change, and the keys of years are megabytes. Empty when none are held.
   */
  newestRun(keyRoom: string): { after?: number; before?: number; gaps?: string };
  /** Takes a key from outside; false when the held one stays. `maker` is only believed for keys from own devices. */
  put(
    keyRoom: string,
    epoch: string,
    hex: unknown,
    about?: Partial<Pick<HeldKey, 'by' | 'maker' | 'newUntil'>>,
  ): boolean;
  /**
   * Makes the key of an epoch that this device has just opened, and has the host save it at once. Raises when a key of this epoch
   * is held: its texts could never be opened again.
   */
  create(keyRoom: string, epoch: number, newUntil?: number): string;
  /**
   * Notes who has given the key; null: somebody without the right to, so that another one may replace it. False when another key
   * has taken its place since the caller read it.
   */
  judge(keyRoom: string, epoch: number, key: HeldKey, maker: string | null): boolean;
  /** Notes whether the key has opened a text of this epoch. */
  tried(keyRoom: string, epoch: number, hasOpened: boolean): void;

  saved(): SavedRoomKeys;
  /** Takes the keys from a saved state, without malformed ones. Keys that are held already stay. */
  load(state: Partial<SavedRoomKeys>): void;
}

const EPOCH = /^[1-9]\d{0,14}$/;
const KEY = /^[0-9a-f]{64}$/i;

const isKeyOf = (epoch: string, key: unknown): key is string =>
  EPOCH.test(epoch) && typeof key === 'string' && KEY.test(key);

const nameOf = (keyRoom: string, epoch: string | number): string => `${keyRoom} ${epoch}`;

const MAX_GAPS = 100;

/** A map, since room ids come from outside: even "__proto__" is a plain key there. */
const valuesOf = <T>(record: Readonly<Record<string, T>> | undefined): ReadonlyMap<string, T> =>
  new Map(Object.entries(isFields(record) ? record : {}));

export function keyStore(c: Client): KeyStore {
  /** Keys by room or section, and by epoch. */
  const rooms = new Map<string, Record<string, HeldKey>>();

  const entriesOf = (keyRoom: string): [epoch: string, key: HeldKey][] =>
    Object.entries(rooms.get(keyRoom) ?? {});
  const held = (keyRoom: string, epoch: string | number): HeldKey | null =>
    rooms.get(keyRoom)?.[epoch] ?? null;

  function lacks(keyRoom: string, epoch: string | number): boolean {
    const key = held(keyRoom, epoch);
    return !key || key.state === 'refused' || key.state === 'doubtful';
  }

  const hexesOf = (keyRoom: string): EpochKeys =>
    Object.fromEntries(entriesOf(keyRoom).map(([epoch, { hex }]) => [epoch, hex]));

  function set(keyRoom: string, epoch: string | number, key: HeldKey): void {
    const keys = rooms.get(keyRoom) ?? Object.create(null);
    keys[epoch] = key;
    rooms.set(keyRoom, keys);
  }

  return {
    names: () => [...rooms.keys()],
    of: hexesOf,
    get: (keyRoom, epoch) => held(keyRoom, epoch)?.hex ?? null,
    held,
    proven: (keyRoom) =>
      entriesOf(keyRoom).flatMap(([epoch, key]) =>
        unprovenWrapper(key) === null ? { epoch: Number(epoch), hex: key.hex } : [],
      ),
    has: (keyRoom) => rooms.has(keyRoom),
    isElsewhere(keyRoom, epoch, key) {
      // Plain loops, for speed: each key that comes is compared with all held ones.
      for (const [room, keys] of rooms)
        for (const name in keys)
          if (keys[name]?.hex === key && (name !== epoch || room !== keyRoom)) return true;
      return false;
    },
    lacks,
    newestRun(keyRoom) {
      const isHeld = (epoch: number): boolean => epoch > 0 && !lacks(keyRoom, epoch);
      const after = Number(Object.keys(rooms.get(keyRoom) ?? {}).at(-1));
      if (!isHeld(after)) return {};
      let before = after;
      // Keys that nobody has any more leave gaps for good.
      const gaps: number[] = [];
      for (let epoch = after - 1; epoch > 0 && gaps.length < MAX_GAPS; epoch--) {
        if (isHeld(epoch)) before = epoch;
        else gaps.push(epoch);
      }
      return { after, before, gaps: gaps.filter((epoch) => epoch > before).join() };
    },

    put(keyRoom, epoch, hex, { by, maker = null, newUntil = 0 } = {}) {
      if (!isKeyOf(epoch, hex)) return false;
      const given: HeldKey = {
        hex,
        by,
        maker: by === undefined ? maker : undefined,
        newUntil: by === FROM_SERVER ? Number.POSITIVE_INFINITY : newUntil,
        state: 'new',
      };
      const kept = better(held(keyRoom, epoch), given);
      set(keyRoom, epoch, kept);
      return kept === given;
    },

    create(keyRoom, epoch, newUntil = Date.now()) {
      if (held(keyRoom, epoch)) throw new AppError(`Ключ эпохи ${epoch} уже есть`, { code: 'conflict' });
      const hex = randomHex(32);
      set(keyRoom, epoch, { hex, maker: null, newUntil, state: 'good' });
      // Nobody else has the key yet: after a crash now, no one could read what was written under it.
      void c.delivery.commits.saved();
      return hex;
    },

    judge(keyRoom, epoch, { hex, by }, maker) {
      const key = held(keyRoom, epoch);
      if (key?.hex !== hex || key.by !== by) return false;
      // A refused key counts as new once its giver is found: the giver's homeserver may have been silent before.
      const state = key.state === 'refused' ? 'new' : key.state;
      const judged = { maker: maker === c.userId ? null : maker, state };
      set(keyRoom, epoch, { ...key, ...(maker === null ? { state: 'refused' } : judged) });
      return true;
    },

    tried(keyRoom, epoch, hasOpened) {
      const key = held(keyRoom, epoch);
      if (key) set(keyRoom, epoch, afterTry(key, hasOpened));
    },

    saved() {
      const unprovenKeys = new Map<string, string>();
      const keyMakers = new Map<string, string>();
      const newRootKeys = new Map<string, number>();
      for (const room of rooms.keys()) {
        for (const [epoch, key] of entriesOf(room)) {
          const name = nameOf(room, epoch);
          const wrapper = unprovenWrapper(key);
          if (wrapper !== null) unprovenKeys.set(name, wrapper);
          if (key.maker) keyMakers.set(name, key.maker);
          if (key.newUntil > 0 && Number.isFinite(key.newUntil)) newRootKeys.set(name, key.newUntil);
        }
      }
      const more = Object.entries({ unprovenKeys, keyMakers, newRootKeys }).filter(([, map]) => map.size > 0);
      return {
        channelKeys: Object.fromEntries(Array.from(rooms.keys(), (room) => [room, hexesOf(room)])),
        ...Object.fromEntries(more.map(([name, map]) => [name, Object.fromEntries<unknown>(map)])),
      };
    },

    load({ channelKeys, unprovenKeys, keyMakers, newRootKeys }) {
      const wrappers = valuesOf(unprovenKeys);
      const makers = valuesOf(keyMakers);
      const times = valuesOf(newRootKeys);
      for (const [room, keys] of valuesOf(channelKeys)) {
        for (const [epoch, hex] of valuesOf(keys)) {
          if (!isKeyOf(epoch, hex) || held(room, epoch)) continue;
          const name = nameOf(room, epoch);
          const by = wrappers.get(name);
          const maker = by === undefined ? (makers.get(name) ?? null) : undefined;
          set(room, epoch, { hex, by, maker, newUntil: times.get(name) ?? 0, state: 'new' });
        }
      }
    },
  };
}
