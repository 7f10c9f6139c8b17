/** Keeps transfers from crowding out messages: in each turn of the event loop one piece of one file goes on. */
import { collectGarbage, createLoopTurns, type LoopTurns } from '@tarvesk/platform';

/** Left alone, the runtime keeps 64 MB and more of pieces that have long been passed on. */
const PIECES_KEPT = 256;

export function createPieceTurns(): LoopTurns {
  let passed = 0;
  return createLoopTurns(() => {
    if (++passed % PIECES_KEPT === 0) collectGarbage('minor');
  });
}
