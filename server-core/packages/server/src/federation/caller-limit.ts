/**
 * Lets strangers take turns when their requests make this server search for others. Anybody can name any number of
 * silent ones.
 */
import { createTurns } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';

/** So many searches run at once. The request that has caused a search waits until it is over. */
const SEARCHES = { places: 200, isLong: true, maxWaiting: 1000 };

export type CallerLimit = <T>(caller: string, work: () => Promise<T>) => Promise<T>;

export function createCallerLimit(): CallerLimit {
  const inTurn = createTurns(SEARCHES);
  return (caller, work) => inTurn(networkOf(caller), work);
}
