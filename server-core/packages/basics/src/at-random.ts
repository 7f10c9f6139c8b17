/** Picks up to `most` items of the list, in random order. */
export function atRandom<Item>(list: readonly Item[], most = list.length): Item[] {
  const items = [...list];
  const count = Math.min(most, items.length);
  // Only the picked items are shuffled: the list may have fifty thousand others.
  for (let i = 0; i < count; i++) {
    const j = i + Math.floor(Math.random() * (items.length - i));
    [items[i], items[j]] = [items[j] as Item, items[i] as Item];
  }
  return items.slice(0, count);
}
