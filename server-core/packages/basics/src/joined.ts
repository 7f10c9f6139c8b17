/** The work as a function that never runs twice at once: whoever calls meanwhile gets the outcome of the present run. */
export function joined<Result>(work: () => Promise<Result>): () => Promise<Result> {
  const run = joinedByName<Result>();
  return () => run('', work);
}

/** The same for work on many things: on each of them runs one at a time. */
export function joinedByName<Result>() {
  const running = new Map<string, Promise<Result>>();
  return (name: string, work: () => Promise<Result>): Promise<Result> => {
    const run = running.get(name) ?? work().finally(() => running.delete(name));
    running.set(name, run);
    return run;
  };
}

/** As `joined`, but the run has begun after the call: where one is under way, all who call meanwhile wait for the next. */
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

/** Runs each job after all those before it, whatever became of them. */
export function inTurn(): <Result>(job: () => Promise<Result>) => Promise<Result> {
  const run = inTurnByName();
  return (job) => run('', job);
}

/** The same for work on many things: what is done to each of them comes one after the other. */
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
