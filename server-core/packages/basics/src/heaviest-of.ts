/**
 * Chooses what has to go from a list that is too long: the owner who has most in it gives way. `HeldBytes` does the same for
 * things that come and go.
 */
import { type Owner, OwnerTree } from './owner-tree.ts';

export interface Weighed<Item> {
  readonly item: Item;
  readonly owner: Owner;
  readonly weight: number;
}

/** How full a list is left, as a part of its limit. Finding out who has most takes a while, so some more items go at once. */
export const KEPT = 0.95;

export const weightOfAll = (items: readonly Weighed<unknown>[]): number =>
  items.reduce((sum, { weight }) => sum + weight, 0);

/**
 * The items that have to go when all together weigh more than `max`. The owner who has most loses the oldest ones, but none
 * that is light beside the others.
 */
export function heaviestOf<Item>(items: readonly Weighed<Item>[], max: number): Weighed<Item>[] {
  if (weightOfAll(items) <= max) return [];
  const owners = new OwnerTree();
  for (const { owner, weight } of items) owners.add(owner, weight);
  const newestFirst = Map.groupBy(items.toReversed(), ({ owner }) => owner.join(' '));
  const gone: Weighed<Item>[] = [];
  while (owners.weight > max * KEPT) {
    const owner = owners.heaviest();
    const own = newestFirst.get(owner.join(' ')) ?? [];
    const light = owners.weightOf(owner) / own.length / 2;
    const [oldest] = own.splice(
      own.findLastIndex(({ weight }) => weight > light),
      1,
    );
    if (!oldest) break;
    owners.add(owner, -oldest.weight);
    gone.push(oldest);
  }
  return gone;
}
