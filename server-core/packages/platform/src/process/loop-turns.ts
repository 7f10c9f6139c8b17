/** Shares the event loop out among many who each do a little again and again. */

/** Resolves when it is the caller's turn to go on. */
export type LoopTurns = () => Promise<void>;

/** In each turn of the event loop one of all who wait goes on; `passed` is called after it. */
export function createLoopTurns(passed = () => {}): LoopTurns {
  const waiting: (() => void)[] = [];

  function next(): void {
    waiting.shift()?.();
    passed();
    if (waiting.length > 0) setImmediate(next);
  }

  return () =>
    new Promise((go) => {
      if (waiting.push(go) === 1) setImmediate(next);
    });
}
