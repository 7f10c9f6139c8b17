/** Writes a bot's keys and sessions. They grow with everybody who ever wrote to it, so they aren't written too often. */
import { errorMessage } from '@tarvesk/basics';

/** After each write there is a pause, ten times as long as the write took. */
const REST = 10;
const PAUSE_MS = 300;
const LATEST_MS = 2000;

interface WriterNeeds {
  readonly write: () => void;
  readonly log: (line: string) => void;
}

export function createStateWriter({ write, log }: WriterNeeds) {
  let next: Promise<void> | undefined;
  let restUntil = 0;
  let timer: NodeJS.Timeout | undefined;
  let asked = 0;
  let ended = false;

  function writeNow(): void {
    clearTimeout(timer);
    asked = 0;
    const from = performance.now();
    write();
    restUntil = performance.now() + REST * (performance.now() - from);
  }

  /** Resolves when the present state is on disk, and fails when it can't be written. Calls share one write. */
  function written(): Promise<void> {
    if (ended) return Promise.reject(new Error('бот остановлен'));
    next ??= new Promise<void>((done) => {
      setTimeout(done, Math.max(0, restUntil - performance.now()));
    }).then(() => {
      next = undefined;
      if (!ended) writeNow();
    });
    return next;
  }

  return {
    written,
    /** Writes changes within two seconds, several together. The caller doesn't wait for it. */
    soon() {
      if (ended) return;
      const now = performance.now();
      asked ||= now;
      clearTimeout(timer);
      const ms = Math.max(0, Math.min(PAUSE_MS, asked + LATEST_MS - now));
      timer = setTimeout(() => written().catch((error) => log(errorMessage(error))), ms);
    },
    /** Writes the state a last time. */
    end() {
      ended = true;
      writeNow();
    },
  };
}
