/** The result of `work`, or undefined when that takes longer than `ms`. The work itself goes on. */
export const within = <T>(ms: number, work: Promise<T>): Promise<T | undefined> =>
  new Promise((give, fail) => {
    const timer = setTimeout(give, ms, undefined);
    const ended =
      <Result>(end: (result: Result) => void) =>
      (result: Result) => {
        clearTimeout(timer);
        end(result);
      };
    work.then(ended(give), ended(fail));
  });
