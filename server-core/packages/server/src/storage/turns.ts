/** Keeps transfers from crowding out messages: in each turn of the event loop one piece of one file goes on. */
import { collectGarbage } from '@tarvesk/platform';

/** Left alone, the runtime keeps 64 MB and more of pieces that have long been passed on. */
const PIECES_KEPT = 256;

/** Resolves when it is the caller's turn to go on. */
export type PieceTurns = () => Promise<void>;

export function createPieceTurns(): PieceTurns {
  const waiting: (() => void)[] = [];
  let passed = 0;

  function next(): void {
    waiting.shift()?.();
    if (++passed % PIECES_KEPT === 0) collectGarbage('minor');
    if (waiting.length > 0) setImmediate(next);
  }

  return () =>
    new Promise((go) => {
      if (waiting.push(go) === 1) setImmediate(next);
    });
}
