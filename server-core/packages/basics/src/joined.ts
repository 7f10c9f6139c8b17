/** Makes a function that never does the work twice at once. A call during a run gets the outcome of that run. */
export function joined<Result>(work: () => Promise<Result>): () => Promise<Result> {
  const run = joinedByName<Result>();
  return () => run('', work);
}

/** Like `joined`, for work on many things: on each thing there is one run at a time. */
export function joinedByName<Result>() {
  const running = new Map<string, Promise<Result>>();
  return (name: string, work: () => Promise<Result>): Promise<Result> => {
    const run = running.get(name) ?? work().finally(() => running.delete(name));
    running.set(name, run);
    return run;
  };
}

/**
 * Like `joined`, but a call during a run gets the outcome of the next run, since the present one may have missed what
 * the caller has just changed.
 */
export function joinedAfresh<Result>(work: () => Promise<Result>): () => Promise<Result> {
  const run = joinedAfreshByName<Result>();
  return () => run('', work);
}

export function joinedAfreshByName<Result>() {
  const running = new Map<string, Promise<Result>>();
  const next = new Map<string, Promise<Result>>();

  function run(name: string, work: () => Promise<Result>): Promise<Result> {
    next.delete(name);
    const now = work().finally(() => running.delete(name));
    running.set(name, now);
    return now;
  }

  return (name: string, work: () => Promise<Result>): Promise<Result> => {
    const waiting = next.get(name);
    const before = running.get(name);
    if (waiting || !before) return waiting ?? run(name, work);
    const begin = () => run(name, work);
    const after = before.then(begin, begin);
    next.set(name, after);
    return after;
  };
}

/** Runs jobs one after the other, also when one fails. */
export function inTurn(): <Result>(job: () => Promise<Result>) => Promise<Result> {
  const run = inTurnByName();
  return (job) => run('', job);
}

/** Like `inTurn`, for jobs on many things: only jobs on the same thing wait for each other. */
export function inTurnByName() {
  const last = new Map<string, Promise<unknown>>();
  return <Result>(name: string, job: () => Promise<Result>): Promise<Result> => {
    const run = (last.get(name) ?? Promise.resolve()).then(job);
    const forget = () => {
      if (last.get(name) === over) last.delete(name);
    };
    const over: Promise<void> = run.then(forget, forget);
    last.set(name, over);
    return run;
  };
}
