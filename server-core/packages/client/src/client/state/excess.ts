/** What is too much in a saved collection that others fill. */
import { OwnerTree } from '@tarvesk/basics';
import { ownerOf } from '../devices/senders.ts';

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
  const held = new OwnerTree();
  const bySender = Map.groupBy(items, senderOf);
  for (const [sender, own] of bySender)
    held.add(
      ownerOf(sender),
      own.reduce((sum, item) => sum + weightOf(item), 0),
    );
  const excess: Item[] = [];
  while (held.weight > max) {
    const sender = held.heaviest().at(-1) ?? '';
    const oldest = bySender.get(sender)?.shift();
    if (!oldest) break;
    held.add(ownerOf(sender), -weightOf(oldest));
    excess.push(oldest);
  }
  return excess;
}
