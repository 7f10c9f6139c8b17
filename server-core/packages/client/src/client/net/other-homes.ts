/**
 * Questions about other users and rooms take turns by homeserver. Strangers can cause any number of them, since each new
 * sender's keys are asked for.
 */
import { createTurns, type Owner, senderOf } from '@tarvesk/basics';
import { homeOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { Net } from './types.ts';

/**
 * How many questions to other homeservers run at once. A silent homeserver gets four of these places at most, so it holds up
 * only questions about its own users. No question is refused, since nobody might repeat it.
 */
const QUESTIONS = { places: 32, isLong: true };

/** How many questions about users and rooms the own homeserver gets at once. More would hold up the inbox and texts. */
const OWN_QUESTIONS = { places: 12 };

/**
 * For whom a question counts when questions take turns. The homeserver of the user or room comes first, since it can
 * invent any number of names.
 */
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
