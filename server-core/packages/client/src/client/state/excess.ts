/** What is too much in a collection that others fill. */
import { heaviestOf, weightOfAll } from '@tarvesk/basics';
import { homeOf } from '@tarvesk/wire';
import { ownerOf } from '../net/other-homes.ts';
import { roomOfKey } from '../rooms/keys/circle.ts';
import type { Client } from '../types/client.ts';

/** What strangers may have of the room in any case: else nobody could write to a bot with thousands of users for the first time. */
export const OF_STRANGERS = 1 / 10;

/** How many places a collection has that the host writes with each state. */
export const PLACES = 500;
const PLACE_CHARS = 8 * 1024;

const sizes = new WeakMap<object, number>();

/** Characters in the saved state. Kept, since it is asked of all with each new one. */
export function sizeOf(item: object): number {
  const size = sizes.get(item) ?? JSON.stringify(item).length;
  sizes.set(item, size);
  return size;
}

/** A long one takes several, and thousands of people may write a first text at once. */
export const placesOf = (item: object): number => Math.max(1 / 16, sizeOf(item) / PLACE_CHARS);

/** What has to go where all weighs more than `max`. Strangers give way first, and among equals whoever has most. */
export function excessOf<Item>(
  c: Client,
  items: Iterable<Item>,
  max: number,
  senderOf: (item: Item) => string,
  weightOf: (item: Item) => number = () => 1,
): Item[] {
  const all = Array.from(items, (item) => ({ item, owner: ownerOf(senderOf(item)), weight: weightOf(item) }));
  if (weightOfAll(all) <= max) return [];
  const unknown = c.epoch.strangersAmong(all.map(({ item }) => senderOf(item)));
  const strangers = all.filter(({ item }) => unknown.has(senderOf(item)));
  const friends = all.filter(({ item }) => !unknown.has(senderOf(item)));
  const gone = heaviestOf(strangers, Math.max(max - weightOfAll(friends), max * OF_STRANGERS));
  const left = max - weightOfAll(strangers) + weightOfAll(gone);
  return [...gone, ...heaviestOf(friends, left)].map(({ item }) => item);
}

/** What stays of them, in its order. */
export function withoutExcess<Item>(...args: Parameters<typeof excessOf<Item>>): Item[] {
  const gone = new Set(excessOf(...args));
  return Array.from(args[1]).filter((item) => !gone.has(item));
}

/**
 * What is noted of rooms and their sections. Of the homeserver that has most the newest go first: strangers put the user into
 * any number of rooms, and fill them.
 */
export function roomsWithin<Saved>(byName: ReadonlyMap<string, Saved>, max: number): Record<string, Saved> {
  const all = Array.from(byName, (item) => ({
    item,
    owner: ownerOf(homeOf(roomOfKey(item[0]))),
    weight: JSON.stringify(item).length,
  }));
  const gone = new Set(heaviestOf(all.toReversed(), max));
  return Object.fromEntries(all.filter((entry) => !gone.has(entry)).map(({ item }) => item));
}
