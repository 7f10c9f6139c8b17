/** Work that all want at once takes turns by its owners' paths, and nobody is refused for what others ask. */
import { AppError } from './app-error.ts';
import { type Owner, OwnerTree } from './owner-tree.ts';

export interface TurnsOptions {
  /** How many jobs run at once. */
  readonly places: number;
  /** For jobs that may take long: nobody gets so many places that a newcomer finds none. */
  readonly isLong?: boolean;
  /** Whoever has had least time is first, not whoever has had fewest turns. */
  readonly byTime?: boolean;
  /** Beyond it the longest line loses its last, with status 503. Absent: nobody is refused. */
  readonly maxWaiting?: number;
}

interface Waiting {
  readonly places: number;
  start(): void;
  refuse(reason: AppError): void;
}

/** Runs the job when its owner's turn has come: first whoever has had least. The last job may take more places than are left. */
export type Turns = <T>(owner: Owner, job: () => Promise<T>, places?: number) => Promise<T>;

/**
 * Earlier turns or milliseconds count half once each who waits could have had so many, or `FEWEST` could: who comes late must not
 * go before all others for ever, nor a busy one count as new before the last of a thousand has had his turn.
 */
const EACH = 50;
const FEWEST = 20;
const MAX_NAMES = 100_000;
/** What takes longer was held up by something else: nobody waits until a thousand others have had as much. */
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
  /** Whose they are matters only where somebody could keep all places. */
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

  /** The first of the owner's line, or its last. */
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

  /** Nothing for who has it at once. */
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
