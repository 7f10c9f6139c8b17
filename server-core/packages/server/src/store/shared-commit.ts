/** Puts the writes of one turn of the event loop into one transaction: a busy server then commits once for many. */

interface Waiting {
  work(): unknown;
  done(result: unknown): void;
  failed(error: unknown): void;
}

export type SharedCommit = <T>(work: () => T) => Promise<T>;

/**
 * The promise settles after the commit, so what depends on it may be told to others. `work` may run twice and must
 * change nothing but the database.
 */
export function createSharedCommit(transaction: <T>(work: () => T) => T): SharedCommit {
  let waiting: Waiting[] = [];

  function alone({ work, done, failed }: Waiting): void {
    try {
      done(transaction(work));
    } catch (error) {
      failed(error);
    }
  }

  function commit(): void {
    const batch = waiting;
    waiting = [];
    let results: unknown[];
    try {
      results = transaction(() => batch.map(({ work }) => work()));
    } catch {
      // One that fails must not take the others with it: each gets a transaction of its own, and its own error.
      batch.forEach(alone);
      return;
    }
    batch.forEach(({ done }, index) => {
      done(results[index]);
    });
  }

  return <T>(work: () => T) =>
    new Promise<T>((done, failed) => {
      if (waiting.length === 0) setImmediate(commit);
      waiting.push({ work, done: done as (result: unknown) => void, failed });
    });
}
