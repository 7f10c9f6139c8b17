/** Puts the writes of one turn of the event loop into one transaction: a busy server then commits once for many. */

interface Waiting {
  readonly owner: string;
  /** How many of its owner's came before it and waited as well. */
  readonly round: number;
  work(): unknown;
  done(result: unknown): void;
  failed(error: unknown): void;
}

/** Then others have their turn, and the rest is for the next: another homeserver sends thousands of messages at once. */
const LONGEST_MS = 20;

/** With an owner, what he has asked for at once comes behind the first of everybody else. */
export type SharedCommit = <T>(work: () => T, owner?: string) => Promise<T>;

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
  const waiting: Waiting[] = [];

  /** Gives what tells each caller its result, of as many as there was time for. */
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
      // One that fails must not take the others with it: each gets a transaction of its own, and its own error.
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

  // The next turn commits while the disk still works on this one: neither waits for the other.
  return <T>(work: () => T, owner = '') =>
    new Promise<T>((done, failed) => {
      if (waiting.length === 0) setImmediate(commit);
      const last = owner ? waiting.findLast((other) => other.owner === owner) : undefined;
      const round = last ? last.round + 1 : 0;
      const place = waiting.findLastIndex((other) => other.round <= round) + 1;
      waiting.splice(place, 0, { owner, round, work, done: done as (result: unknown) => void, failed });
    });
}
