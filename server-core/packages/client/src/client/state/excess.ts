/** What is too much in a collection that others fill. */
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

/** Of the room, where things come fast: finding out who has most takes a while, so some more go at once. */
export const KEPT = 0.95;

export interface Weighed<Item> {
  readonly item: Item;
  readonly sender: string;
  readonly weight: number;
}

export const weightOfAll = (items: readonly Weighed<unknown>[]): number =>
  items.reduce((sum, { weight }) => sum + weight, 0);

/**
 * The oldest of whoever has most, until the rest weighs no more than `max`. All have an equal share, and what lighter ones leave of
 * theirs: first homeservers, so that it helps none to name many users, and then the users of each.
 */
export function heaviestOf<Item>(items: readonly Weighed<Item>[], max: number, depth = 0): Weighed<Item>[] {
  let over = weightOfAll(items) - max;
  if (over <= 0) return [];
  const groups = Map.groupBy(items, ({ sender }) => ownerOf(sender)[depth]);
  if (groups.has(undefined))
    return items.filter(({ weight }) => {
      over -= weight;
      return over + weight > 0;
    });
  let room = max;
  return Array.from(groups.values(), (own) => ({ own, weight: weightOfAll(own) }))
    .sort((a, b) => a.weight - b.weight)
    .flatMap(({ own, weight }, n) => {
      const gone = heaviestOf(own, room / (groups.size - n), depth + 1);
      room -= weight - weightOfAll(gone);
      return gone;
    });
}

/** What has to go until the rest weighs no more than `max`. Strangers give way first, and among equals whoever has most. */
export function excessOf<Item>(
  c: Client,
  items: Iterable<Item>,
  max: number,
  senderOf: (item: Item) => string,
  weightOf: (item: Item) => number = () => 1,
): Item[] {
  const all = Array.from(items, (item) => ({ item, sender: senderOf(item), weight: weightOf(item) }));
  if (weightOfAll(all) <= max) return [];
  const unknown = c.epoch.strangersAmong(all.map(({ sender }) => sender));
  const strangers = all.filter(({ sender }) => unknown.has(sender));
  const friends = all.filter(({ sender }) => !unknown.has(sender));
  const gone = heaviestOf(strangers, Math.max(max - weightOfAll(friends), max * OF_STRANGERS));
  const left = max - weightOfAll(strangers) + weightOfAll(gone);
  return [...gone, ...heaviestOf(friends, left)].map(({ item }) => item);
}

/** What stays of them, in its order. */
export function withoutExcess<Item>(...args: Parameters<typeof excessOf<Item>>): Item[] {
  const gone = new Set(excessOf(...args));
  return Array.from(args[1]).filter((item) => !gone.has(item));
}

/** What is saved by the names of users or rooms, as far as there is room. */
export function withinRoom<Saved>(
  c: Client,
  byName: Record<string, Saved>,
  max: number,
  weightOf: (saved: Saved, name: string) => number,
): Record<string, Saved> {
  const weightOfEntry = ([name, saved]: [string, Saved]): number => weightOf(saved, name);
  return Object.fromEntries(withoutExcess(c, Object.entries(byName), max, ([name]) => name, weightOfEntry));
}

/**
 * What is noted of rooms and their sections. Of the rooms that take most the newest go first: strangers put the user into any
 * number, and fill them.
 */
export function roomsWithin<Saved>(byName: ReadonlyMap<string, Saved>, max: number): Record<string, Saved> {
  const all = Array.from(byName, (item) => ({
    item,
    sender: roomOfKey(item[0]),
    weight: JSON.stringify(item).length,
  }));
  const gone = new Set(heaviestOf(all.toReversed(), max));
  return Object.fromEntries(all.filter((entry) => !gone.has(entry)).map(({ item }) => item));
}
