/** Decides what has to go from a saved collection that others fill: first what strangers have sent. */
import { heaviestOf, weightOfAll } from '@tarvesk/basics';
import { homeOf } from '@tarvesk/wire';
import { ownerOf } from '../net/other-homes.ts';
import { roomOfKey } from '../rooms/keys/circle.ts';
import type { Client } from '../types/client.ts';

/**
 * The part of a collection that strangers can always fill. Without it nobody new could write to a bot that has thousands of
 * users.
 */
export const OF_STRANGERS = 1 / 10;

/** How many places a collection of messages has. The host writes all of them each time it saves the state. */
export const PLACES = 500;
const PLACE_CHARS = 8 * 1024;

const sizes = new WeakMap<object, number>();

/** How many characters the item takes in the saved state. The number is kept, since with each new item it is asked of all. */
export function sizeOf(item: object): number {
  const size = sizes.get(item) ?? JSON.stringify(item).length;
  sizes.set(item, size);
  return size;
}

/**
 * How many places a message takes: a long one several, a short one a small part. Thousands of people may write a first text at
 * once.
 */
export const placesOf = (item: object): number => Math.max(1 / 16, sizeOf(item) / PLACE_CHARS);

/** The items that have to go when all together weigh more than `max`. Items of strangers go first, and of whoever has most. */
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

/** The items that may stay, in their order. */
export function withoutExcess<Item>(...args: Parameters<typeof excessOf<Item>>): Item[] {
  const gone = new Set(excessOf(...args));
  return Array.from(args[1]).filter((item) => !gone.has(item));
}

/**
 * Notes about rooms and sections, by their ids: as many as `max` characters hold. Strangers can put the user into any number
 * of rooms and fill them. So the homeserver whose rooms take most loses notes first, and the newest of them.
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
