/** Questions about other users and rooms take turns by homeserver, since anybody who writes can cause any number of them. */
import { createTurns, type Owner, senderOf } from '@tarvesk/basics';
import { homeOf } from '@tarvesk/wire';
import type { Client } from '../types/client.ts';
import type { Net } from './types.ts';

/**
 * Another homeserver that names thousands of senders, and is silent when asked for their keys, holds up only its own: it gets
 * four of these places at most. No question is refused, since nobody might repeat it.
 */
const QUESTIONS = { places: 32, isLong: true };

/** The own homeserver answers at once. Behind thousands of such questions the inbox and the user's texts would still wait. */
const OWN_QUESTIONS = { places: 12 };

/**
 * Whose turn a question about this user or room takes: first that of its homeserver, since the name before it may be invented.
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
