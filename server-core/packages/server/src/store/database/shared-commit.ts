/** Puts the writes of one turn of the event loop into one transaction: a busy server then commits once for many. */

interface Waiting {
  work(): unknown;
  done(result: unknown): void;
  failed(error: unknown): void;
}

export type SharedCommit = <T>(work: () => T) => Promise<T>;

interface SharedCommitOptions {
  transaction: <T>(work: () => T) => T;
  /** Resolves once the commits made so far are safe. */
  safe: () => Promise<void>;
  /** Called before each commit; what it returns, before anybody hears of that commit. */
  begin?: () => () => void;
}

/**
 * The promise settles once the work is committed and safe, so what depends on it may be told to others. `work` may run
 * twice and must change nothing but the database.
 */
export function createSharedCommit({
  transaction,
  safe,
  begin = () => () => {},
}: SharedCommitOptions): SharedCommit {
  let waiting: Waiting[] = [];

  /** Gives what tells each caller its result. */
  function run(batch: readonly Waiting[]): (() => void)[] {
    try {
      const results = transaction(() => batch.map(({ work }) => work()));
      return batch.map(
        ({ done }, index) =>
          () =>
            done(results[index]),
      );
    } catch (error) {
      const [first] = batch;
      if (first && batch.length === 1) return [() => first.failed(error)];
      // One that fails must not take the others with it: each gets a transaction of its own, and its own error.
      return batch.flatMap((one) => run([one]));
    }
  }

  async function commit(): Promise<void> {
    const batch = waiting;
    waiting = [];
    const end = begin();
    const answers = run(batch);
    try {
      await safe().finally(end);
      for (const answer of answers) answer();
    } catch (error) {
      for (const { failed } of batch) failed(error);
    }
  }

  // The next turn commits while the disk still works on this one: neither waits for the other.
  return <T>(work: () => T) =>
    new Promise<T>((done, failed) => {
      if (waiting.length === 0) setImmediate(commit);
      waiting.push({ work, done: done as (result: unknown) => void, failed });
    });
}
