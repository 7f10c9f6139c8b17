/** Keeps transfers from crowding out messages: in each turn of the event loop one piece of one file goes on. */
import { collectGarbage, createTurns, type Turns } from '@tarvesk/platform';

/** Left alone, the runtime keeps 64 MB and more of pieces that have long been passed on. */
const PIECES_KEPT = 256;

export function createPieceTurns(): Turns {
  let passed = 0;
  return createTurns(() => {
    if (++passed % PIECES_KEPT === 0) collectGarbage('minor');
  });
}
