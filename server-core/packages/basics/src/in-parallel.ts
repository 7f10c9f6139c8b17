/** Runs a job for every item, `workers` at a time, and gives the results in the order of the items. */
export async function inParallel<Item, Result>(
  items: readonly Item[],
  workers: number,
  job: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = new Array(items.length);
  const queue = items.entries();
  const work = async (): Promise<void> => {
    for (const [at, item] of queue) results[at] = await job(item);
  };
  await Promise.all(Array.from({ length: Math.min(workers, items.length) }, work));
  return results;
}

/** Like `inParallel`, but tries all items also when one fails. The first failure is thrown at the end. */
export async function tryEach<Item>(
  items: readonly Item[],
  workers: number,
  job: (item: Item) => Promise<unknown>,
): Promise<void> {
  const failures: unknown[] = [];
  await inParallel(items, workers, (item) => job(item).catch((error: unknown) => failures.push(error)));
  if (failures.length) throw failures[0];
}
