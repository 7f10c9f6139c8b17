/** Random numbers that are the same for the same seed, so that a failure can be repeated. */

/** Gives numbers from 0 up to, but without, 1. */
export function seededRandom(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** `between` gives whole numbers, its two limits included. */
export function seededDice(seed: number) {
  const chance = seededRandom(seed);
  const between = (least: number, most: number): number => least + Math.floor(chance() * (most - least + 1));
  const oneOf = <Item>(items: readonly Item[]): Item => items[between(0, items.length - 1)] as Item;
  return { chance, between, oneOf };
}

/** Gives whole numbers from 0 up to, but without, the given one. */
export function seededChoice(seed: number): (below: number) => number {
  const random = seededRandom(seed);
  return (below) => Math.floor(random() * below);
}
