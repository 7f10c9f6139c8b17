/** For mocked clocks: what is under way beside them, such as the threads that make and check signatures. */
let jobs = 0;
export const isBusy = (): boolean => jobs > 0;

export function during<Result>(work: Promise<Result>): Promise<Result> {
  jobs++;
  return work.finally(() => jobs--);
}

for (const name of ['digest', 'sign', 'verify'] as const) {
  const work: (...args: never[]) => Promise<unknown> = crypto.subtle[name];
  Object.assign(crypto.subtle, { [name]: (...args: never[]) => during(work.apply(crypto.subtle, args)) });
}
