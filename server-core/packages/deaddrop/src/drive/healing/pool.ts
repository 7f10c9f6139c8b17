/** Runs jobs side by side, but only a few on each drive: a slow drive must not hold up all jobs. */

/**
 * When the next job has to wait for a busy drive, a later one starts. So many are looked at for each job that may run.
 */
const LOOK_AHEAD = 4;

export interface PoolOptions<Job> {
  /** How many jobs may run at once. The function is called before each start. */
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
