/** What `work` gives, or undefined when it takes longer than `ms`; it goes on all the same. */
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
