/** Bot programs that wait for their next update. */

export type Polls = ReturnType<typeof createPolls>;

export function createPolls() {
  const waiting = new Map<number, Set<() => void>>();
  let ended = false;

  function wake(botId: number): void {
    const all = waiting.get(botId);
    waiting.delete(botId);
    for (const done of all ?? []) done();
  }

  return {
    wake,
    /** Resolves when something comes for the bot, the time is up, or the caller has gone. */
    wait: (botId: number, ms: number, gone: AbortSignal) =>
      new Promise<void>((resolve) => {
        if (ended || gone.aborted) return resolve();
        const all = waiting.get(botId) ?? new Set();
        waiting.set(botId, all);
        function done(): void {
          clearTimeout(timer);
          gone.removeEventListener('abort', done);
          all.delete(done);
          if (all.size === 0 && waiting.get(botId) === all) waiting.delete(botId);
          resolve();
        }
        const timer = setTimeout(done, ms);
        gone.addEventListener('abort', done);
        all.add(done);
      }),
    /** Answers all of them now, and whoever comes later at once. */
    end() {
      ended = true;
      for (const botId of [...waiting.keys()]) wake(botId);
    },
  };
}
