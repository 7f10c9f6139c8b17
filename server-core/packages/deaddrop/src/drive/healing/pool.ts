/** Runs jobs side by side, never too many on one drive: a slow one must not take all places. */

/** When the next job's drive is busy, another job is searched for: among how many, as a multiple of the places. */
const LOOK_AHEAD = 4;

export interface PoolOptions<Job> {
  /** How many jobs may run at once; asked before each start. */
  parallel: () => number;
  perDrive: number;
  drivesOf: (job: Job) => readonly string[];
  /** Runs one job. It must never throw. */
  run: (job: Job) => Promise<void>;
}

export async function runPool<Job>(
  jobs: readonly Job[],
  { parallel, perDrive, drivesOf, run }: PoolOptions<Job>,
): Promise<void> {
  const left = [...jobs];
  const running = new Set<Promise<void>>();
  const busy = new Map<string, number>();
  const count = (job: Job, change: number) => {
    for (const id of drivesOf(job)) busy.set(id, (busy.get(id) ?? 0) + change);
  };
  const mayStart = (job: Job) => drivesOf(job).every((id) => (busy.get(id) ?? 0) < perDrive);

  while (left.length > 0 || running.size > 0) {
    const places = parallel();
    const at = running.size < places ? left.slice(0, places * LOOK_AHEAD).findIndex(mayStart) : -1;
    const [job] = at < 0 ? [] : left.splice(at, 1);
    if (job === undefined) {
      await Promise.race(running);
      continue;
    }
    count(job, 1);
    const done = run(job).finally(() => {
      count(job, -1);
      running.delete(done);
    });
    running.add(done);
  }
}
