/** What is too much in a list: whoever has most of it gives way. `HeldBytes` says the same of what comes and goes. */
import { type Owner, OwnerTree } from './owner-tree.ts';

export interface Weighed<Item> {
  readonly item: Item;
  readonly owner: Owner;
  readonly weight: number;
}

/** Of the room: finding out who has most takes a while, so some more go at once. */
export const KEPT = 0.95;

export const weightOfAll = (items: readonly Weighed<unknown>[]): number =>
  items.reduce((sum, { weight }) => sum + weight, 0);

/** Nothing up to `max`; beyond it the oldest that he has, but for what is light beside his others. */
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
