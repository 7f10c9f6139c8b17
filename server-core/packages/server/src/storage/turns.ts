/**
 * Lets only one piece of one file pass in each turn of the event loop, so that transfers don't slow down messages.
 * Users take turns: one with a thousand transfers would otherwise hold up all others.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createTurns, type Owner } from '@tarvesk/basics';
import { collectGarbage } from '@tarvesk/platform';

/** After so many pieces their memory is given back. Otherwise 64 MB and more of sent pieces would stay there. */
const PIECES_KEPT = 256;

/** Gives a function that resolves when the owner's next piece may pass. */
export function createPieceTurns(): (owner: Owner) => Promise<void> {
  // The list of waiting transfers stays short, since each waits for one piece only.
  const inTurn = createTurns({ places: 1 });
  let passed = 0;
  const pass = async (): Promise<void> => {
    await nextTurn();
    if (++passed % PIECES_KEPT === 0) collectGarbage('minor');
  };
  return (owner) => inTurn(owner, pass);
}
