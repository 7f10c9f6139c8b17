/** Accounts whose records are so large that reading one takes a while. */
import type { TestContext } from 'node:test';
import type { Store } from '../src/store/index.ts';

const READING_MS = 3;

/** Gives how many were read at most in one turn of the event loop, since it was asked before. */
export function slowAccounts(t: TestContext, store: Pick<Store, 'getAccount'>): () => number {
  let [readings, most] = [0, 0];
  const { getAccount } = store;
  const endTurn = () => {
    readings = 0;
  };
  t.mock.method(store, 'getAccount', (userId: string) => {
    if (readings === 0) setImmediate(endTurn);
    most = Math.max(most, ++readings);
    for (const until = performance.now() + READING_MS; performance.now() < until; );
    return getAccount(userId);
  });
  return () => {
    const found = most;
    most = 0;
    return found;
  };
}
