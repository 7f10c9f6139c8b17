/**
 * Keeps transfers from crowding out messages: in each turn of the event loop one piece of one file goes on. Whose they are goes
 * by turns, too: somebody with a thousand transfers would keep everybody else's waiting.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createTurns, type Owner } from '@tarvesk/basics';
import { collectGarbage } from '@tarvesk/platform';

/** Left alone, the runtime keeps 64 MB and more of pieces that have long been passed on. */
const PIECES_KEPT = 256;

/** Gives what resolves when it is the owner's turn to go on. */
export function createPieceTurns(): (owner: Owner) => Promise<void> {
  // Each transfer waits for one piece, and those are bounded.
  const inTurn = createTurns({ places: 1 });
  let passed = 0;
  const pass = async (): Promise<void> => {
    await nextTurn();
    if (++passed % PIECES_KEPT === 0) collectGarbage('minor');
  };
  return (owner) => inTurn(owner, pass);
}
