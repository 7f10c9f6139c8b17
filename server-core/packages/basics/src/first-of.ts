/** The first good answer of several holders. */

/** Asks one after the other, and the next one also when the last has been silent for `patienceMs`. */
export function firstOf<S, T>(
  sources: readonly S[],
  patienceMs: number,
  ask: (source: S) => Promise<T | undefined>,
): Promise<T | undefined> {
  const { promise, resolve } = Promise.withResolvers<T | undefined>();
  let isOver = false;
  let asked = 0;
  let waiting = 0;

  function end(answer: T | undefined): void {
    isOver = true;
    resolve(answer);
  }

  async function askNext(): Promise<void> {
    if (isOver || asked === sources.length) return;
    const source = sources[asked++] as S;
    waiting++;
    const timer = setTimeout(askNext, patienceMs);
    const answer = await ask(source).catch(() => undefined);
    clearTimeout(timer);
    waiting--;
    if (answer !== undefined) end(answer);
    else if (asked < sources.length) void askNext();
    else if (waiting === 0) end(undefined);
  }

  if (sources.length === 0) end(undefined);
  else void askNext();
  return promise;
}
