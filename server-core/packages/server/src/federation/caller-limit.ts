/**
 * Limits how many searches for other homeservers strangers can cause at a time. Anybody can name any number of
 * homeservers that don't answer.
 */
import { createTurns } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';

/** How many searches run at once. A request waits until the search that it has caused is over. */
const SEARCHES = { places: 200, isLong: true, maxWaiting: 1000 };

export type CallerLimit = <T>(caller: string, work: () => Promise<T>) => Promise<T>;

export function createCallerLimit(): CallerLimit {
  const inTurn = createTurns(SEARCHES);
  return (caller, work) => inTurn(networkOf(caller), work);
}
