/** Gets something from several sources: the first good answer counts. */
import { within } from './within.ts';

/** Asks one source after the other. When one has been silent for `patienceMs`, the next is asked as well. */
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
