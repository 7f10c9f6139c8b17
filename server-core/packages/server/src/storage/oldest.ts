/** Finds the few oldest of very many, in one pass that keeps nothing else. */

export interface Oldest<T> {
  /** Whether an item of this age would have a place. Costs nothing, so ask before what does. */
  takes(at: number): boolean;
  add(at: number, item: T): void;
  /** Oldest first; of the same age, in the order in which they came. */
  items(): T[];
}

export function createOldest<T>(limit: number): Oldest<T> {
  const found: { at: number; item: T }[] = [];
  const takes = (at: number) => found.length < limit || at < (found.at(-1)?.at ?? Number.NEGATIVE_INFINITY);
  return {
    takes,
    add(at, item) {
      if (!takes(at)) return;
      found.splice(found.findLastIndex((other) => other.at <= at) + 1, 0, { at, item });
      if (found.length > limit) found.pop();
    },
    items: () => found.map(({ item }) => item),
  };
}
