/** Runs the jobs of many owners in turns, a few at a time. An owner with a thousand jobs delays the others only a little. */
import { AppError } from './app-error.ts';
import { type Owner, OwnerTree } from './owner-tree.ts';

export interface TurnsOptions {
  /** How many jobs run at once. */
  readonly places: number;
  /** Whether jobs may take long. Then no owner gets all places, so that a newcomer still finds one. */
  readonly isLong?: boolean;
  /**
   * Whether the next turn goes to the owner whose jobs have taken least time. Otherwise it goes to the one who has had fewest
   * turns.
   */
  readonly byTime?: boolean;
  /**
   * The most jobs that wait. When there is one more, the owner with the longest line loses its last job, with status 503.
   * Absent: nobody is refused.
   */
  readonly maxWaiting?: number;
}

interface Waiting {
  readonly places: number;
  start(): void;
  refuse(reason: AppError): void;
}

/**
 * Runs a job when its owner's turn has come. The owner who has had least goes first. One free place is enough to start
 * a job that takes several `places`.
 */
export type Turns = <T>(owner: Owner, job: () => Promise<T>, places?: number) => Promise<T>;

/**
 * Counts of past turns (or milliseconds) are halved now and then, so that at least `EACH` of them stay for every owner
 * who waits, and for `FEWEST` owners at least. Without halving, a latecomer would go before all others for ever. If
 * fewer stayed, a busy owner would seem new before the last of a thousand has had a turn.
 */
const EACH = 50;
const FEWEST = 20;
const MAX_NAMES = 100_000;
/**
 * The most milliseconds that count for one job. A longer one was held up by something else, and its owner need not wait
 * for that.
 */
const LONGEST_MS = 10;

export function createTurns({
  places,
  isLong = false,
  byTime = false,
  maxWaiting = Number.POSITIVE_INFINITY,
}: TurnsOptions): Turns {
  const running = new OwnerTree();
  const waiting = new OwnerTree();
  const had = new OwnerTree();
  const lines = new Map<string, Waiting[]>();
  /** Notes who holds a place, but only for long jobs: with short ones nobody can keep all places. */
  const hold = (owner: Owner, places: number): void => running.add(isLong ? owner : [], places);

  const mayStart = (owner: Owner): boolean => {
    const free = places - running.weight;
    return free >= 1 && (!isLong || running.roomFor(owner, free) >= 1);
  };

  function count(owner: Owner, weight: number): void {
    had.add(owner, weight);
    const isMuch = had.weight > 2 * EACH * Math.max(FEWEST, waiting.names);
    if (isMuch || had.names > MAX_NAMES) had.fade(1 / 2, 1 / 4);
  }

  function take(owner: Owner, taken: number): void {
    hold(owner, taken);
    if (!byTime) count(owner, taken);
  }

  /** Takes the first or the last job out of the owner's line. */
  function call(owner: Owner, end: 'shift' | 'pop'): Waiting | undefined {
    const name = owner.join(' ');
    const line = lines.get(name);
    const called = line?.[end]();
    if (line?.length === 0) lines.delete(name);
    if (called) waiting.add(owner, -1);
    return called;
  }

  function startNext(): void {
    while (running.weight < places) {
      const next = waiting.weight > 0 && waiting.lightest(had, mayStart);
      if (!next) return;
      const called = call(next, 'shift');
      take(next, called?.places ?? 0);
      called?.start();
    }
  }

  /** Waits for the owner's turn. Undefined when the job may start at once. */
  function turnOf(owner: Owner, taken: number): Promise<void> | undefined {
    if (waiting.weightOf(owner) === 0 && mayStart(owner)) {
      take(owner, taken);
      return undefined;
    }
    return new Promise((start, refuse) => {
      const name = owner.join(' ');
      const line = lines.get(name) ?? [];
      lines.set(name, line);
      line.push({ places: taken, start, refuse });
      waiting.add(owner, 1);
      if (waiting.weight > maxWaiting)
        call(waiting.heaviest(), 'pop')?.refuse(
          new AppError('Слишком много запросов сразу', { status: 503 }),
        );
    });
  }

  return async (owner, job, taken = 1) => {
    await turnOf(owner, taken);
    const startedAt = performance.now();
    try {
      return await job();
    } finally {
      if (byTime) count(owner, Math.min(performance.now() - startedAt, LONGEST_MS));
      hold(owner, -taken);
      startNext();
    }
  };
}
