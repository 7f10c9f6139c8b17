/**
 * Keeps transfers from crowding out messages: in each turn of the event loop one piece of one file goes on. Whose they are goes
 * by turns, too: somebody with a thousand transfers would keep everybody else's waiting.
 */
import { collectGarbage } from '@tarvesk/platform';

/** Left alone, the runtime keeps 64 MB and more of pieces that have long been passed on. */
const PIECES_KEPT = 256;

/** Resolves when it is the owner's turn to go on. */
export type PieceTurns = (owner: string) => Promise<void>;

export function createPieceTurns(): PieceTurns {
  const lines = new Map<string, (() => void)[]>();
  let passed = 0;

  function next(): void {
    const [[owner, line] = ['', []]] = lines;
    lines.delete(owner);
    line.shift()?.();
    if (line.length > 0) lines.set(owner, line);
    if (++passed % PIECES_KEPT === 0) collectGarbage('minor');
    if (lines.size > 0) setImmediate(next);
  }

  return (owner) =>
    new Promise((go) => {
      if (lines.size === 0) setImmediate(next);
      const line = lines.get(owner);
      if (line) line.push(go);
      else lines.set(owner, [go]);
    });
}
