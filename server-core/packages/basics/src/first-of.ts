/** The first good answer of several holders. */
import { within } from './within.ts';

/** Asks one after the other, and the next one also when the last has been silent for `patienceMs`. */
export async function firstOf<S, T>(
  sources: readonly S[],
  patienceMs: number,
  ask: (source: S) => Promise<T | undefined>,
): Promise<T | undefined> {
  const first = Promise.withResolvers<T | undefined>();
  const asked: Promise<void>[] = [];
  for (const source of sources) {
    const answer = ask(source).catch(() => undefined);
    asked.push(
      answer.then((good) => {
        if (good !== undefined) first.resolve(good);
      }),
    );
    const next = await within(patienceMs, Promise.race([first.promise, answer]));
    if (next !== undefined) return next;
  }
  void Promise.all(asked).then(() => first.resolve(undefined));
  return first.promise;
}
