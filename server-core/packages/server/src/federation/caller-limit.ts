/** Searches for other servers that requests without a login cause take turns: anybody can name any number of silent ones. */
import { createTurns } from '@tarvesk/basics';
import { networkOf } from '@tarvesk/basics/address-block';

/** Each holds a request until it is answered. */
const SEARCHES = { places: 200, isLong: true, maxWaiting: 1000 };

export type CallerLimit = <T>(caller: string, work: () => Promise<T>) => Promise<T>;

export function createCallerLimit(): CallerLimit {
  const inTurn = createTurns(SEARCHES);
  return (caller, work) => inTurn(networkOf(caller), work);
}
