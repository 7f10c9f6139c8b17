/** What is too much in a saved collection that others fill. */
import { OwnerTree } from '@tarvesk/basics';
import { ownerOf } from '../net/other-homes.ts';

/**
 * The oldest of whoever has most, until the rest weighs no more than `max`: no sender crowds out the others, nor does a
 * homeserver that names many.
 */
export function excessOf<Item>(
  items: Iterable<Item>,
  max: number,
  senderOf: (item: Item) => string,
  weightOf: (item: Item) => number,
): Item[] {
  const excess: Item[] = [];
  const all = [...items];
  if (all.reduce((sum, item) => sum + weightOf(item), 0) <= max) return excess;
  const held = new OwnerTree();
  const bySender = Map.groupBy(all, senderOf);
  for (const [sender, own] of bySender) {
    held.add(
      ownerOf(sender),
      own.reduce((sum, item) => sum + weightOf(item), 0),
    );
    // To take the first of a long list moves all others.
    own.reverse();
  }
  while (held.weight > max) {
    const sender = held.heaviest().at(-1) ?? '';
    const oldest = bySender.get(sender)?.pop();
    if (!oldest) break;
    held.add(ownerOf(sender), -weightOf(oldest));
    excess.push(oldest);
  }
  return excess;
}

/** What is saved by the names of users or rooms, as far as there is room. */
export function withinRoom<Saved>(
  byName: Record<string, Saved>,
  max: number,
  weightOf: (saved: Saved, name: string) => number,
): Record<string, Saved> {
  const entries = Object.entries(byName);
  const nameOf = ([name]: [string, Saved]): string => name;
  const gone = new Set(excessOf(entries, max, nameOf, ([name, saved]) => weightOf(saved, name)));
  return gone.size === 0 ? byName : Object.fromEntries(entries.filter((entry) => !gone.has(entry)));
}
