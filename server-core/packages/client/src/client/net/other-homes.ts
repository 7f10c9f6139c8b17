/** Questions about others take turns: whoever writes decides how many there are. */
import { createTurns, type Owner, senderOf } from '@tarvesk/basics';
import { homeOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { Net } from './types.ts';

/**
 * Who writes chooses whose keys are looked up, and which room is read: another homeserver that names many, and then is silent,
 * holds up only its own. Of these places it gets four at most; browsers have six connections for everything. None is refused:
 * nobody might hear it.
 */
const QUESTIONS = { places: 32, isLong: true };

/** Its own users it answers for at once, but the inbox and the user's texts would wait there behind thousands. */
const OWN_QUESTIONS = { places: 12 };

/** Of a user or room. Whoever writes may have invented the name, but not its homeserver's. */
export const ownerOf = (name: string): Owner => senderOf(homeOf(name), name);

export function otherHomes(c: Client): Pick<Net, 'askHomeOf'> {
  const [own, others] = [createTurns(OWN_QUESTIONS), createTurns(QUESTIONS)];
  return {
    askHomeOf(name, job) {
      const inTurn = homeOf(name) === homeOf(c.userId) ? own : others;
      return inTurn(ownerOf(name), job);
    },
  };
}
