/**
 * Joins all writes of one turn of the event loop in one transaction: a busy homeserver commits once for many messages.
 */

interface Waiting {
  readonly owner: string;
  /** How many writes of the same owner were waiting before this one. */
  readonly round: number;
  work(): unknown;
  done(result: unknown): void;
  failed(error: unknown): void;
}

/**
 * A transaction ends after so long, and the rest waits for the next one. Another homeserver may send thousands of
 * messages at once.
 */
const LONGEST_MS = 20;

/** Runs `work` in a shared transaction. An owner's second write comes after the first ones of all other owners. */
export type SharedCommit = <T>(work: () => T, owner?: string) => Promise<T>;

interface SharedCommitOptions {
  transaction: <T>(work: () => T) => T;
  /** Resolves once the commits made so far are safe. */
  safe: () => Promise<void>;
  /** Called before each commit. The function that it returns is called before anybody hears of the commit. */
  begin?: () => () => void;
}

/**
 * The promise resolves once the write is safe on the disk, so that others may be told of it. `work` may run twice, and
 * must change nothing but the database.
 */
export function createSharedCommit({
  transaction,
  safe,
  begin = () => () => {},
}: SharedCommitOptions): SharedCommit {
  const waiting: Waiting[] = [];

  /** Runs as many writes as there is time for. Gives functions that tell the callers their results. */
  function run(batch: readonly Waiting[]): (() => void)[] {
    const until = performance.now() + LONGEST_MS;
    const hasTime = (done: readonly unknown[]) => done.length === 0 || performance.now() < until;
    try {
      const results = transaction(() => {
        const results: unknown[] = [];
        for (const { work } of batch) if (hasTime(results)) results.push(work());
        return results;
      });
      return results.map((result, index) => () => batch[index]?.done(result));
    } catch (error) {
      const [first] = batch;
      if (first && batch.length === 1) return [() => first.failed(error)];
      // When one write fails, the others must not fail with it: each gets a transaction of its own.
      const answers: (() => void)[] = [];
      for (const one of batch) if (hasTime(answers)) answers.push(...run([one]));
      return answers;
    }
  }

  async function commit(): Promise<void> {
    const end = begin();
    const answers = run([...waiting]);
    const batch = waiting.splice(0, answers.length);
    if (waiting.length > 0) setImmediate(commit);
    try {
      await safe().finally(end);
      for (const answer of answers) answer();
    } catch (error) {
      for (const { failed } of batch) failed(error);
    }
  }

  // The next transaction may commit while the disk still writes this one.
  return <T>(work: () => T, owner = '') =>
    new Promise<T>((done, failed) => {
      if (waiting.length === 0) setImmediate(commit);
      const last = owner ? waiting.findLast((other) => other.owner === owner) : undefined;
      const round = last ? last.round + 1 : 0;
      const place = waiting.findLastIndex((other) => other.round <= round) + 1;
      waiting.splice(place, 0, { owner, round, work, done: done as (result: unknown) => void, failed });
    });
}
