/** So many of the list in random order, by default all. */
export function atRandom<Item>(list: readonly Item[], most = list.length): Item[] {
  const items = [...list];
  const count = Math.min(most, items.length);
  // Only the places that are taken are shuffled: the rest may be fifty thousand.
  for (let i = 0; i < count; i++) {
    const j = i + Math.floor(Math.random() * (items.length - i));
    [items[i], items[j]] = [items[j] as Item, items[i] as Item];
  }
  return items.slice(0, count);
}
