/** State and timers of one connection of the live link: made anew with each, and ended with it. */
import { after, repeat, type Timer } from '../../util/timers.ts';

/** Lasts from a connect until the next one or the host's disconnect, also while the line is down. */
export interface Connection {
  /** When the connection began, by the clock that only runs forward. */
  readonly begunAt: number;
  /** When something came last, and when the last ping went out, by the clock that only runs forward. */
  heardAt: number;
  pingedAt: number;
  answersPings: boolean;
  /** Message and edit frames counted during catch-up. */
  burst: number;
  /** Paths that the homeserver doesn't know. Only for this connection: a proxy may say so while the homeserver is starting. */
  readonly unknownPaths: Set<string>;
  readonly isOver: boolean;
  end(): void;
  /** Calls the job when the connection ends, or at once when it has ended. */
  onEnd(job: () => void): void;
  /** Timers that end with the connection. */
  readonly after: typeof after;
  readonly repeat: typeof repeat;
  /** Gives a feature an object for what it remembers of this connection: always the same one until the next connection. */
  own<State>(make: (connection: Connection) => State): State;
}

const ENDED: Timer = { stop() {} };

export function newConnection(): Connection {
  const atEnd = new Set<() => void>();
  const states = new Map<unknown, unknown>();
  let isOver = false;

  function bound({ stop }: Timer): Timer {
    atEnd.add(stop);
    return {
      stop() {
        atEnd.delete(stop);
        stop();
      },
    };
  }

  const begunAt = performance.now();
  const connection: Connection = {
    begunAt,
    heardAt: begunAt,
    pingedAt: 0,
    answersPings: false,
    burst: 0,
    unknownPaths: new Set(),
    get isOver() {
      return isOver;
    },
    end() {
      isOver = true;
      for (const job of atEnd) job();
      atEnd.clear();
    },
    onEnd(job) {
      if (isOver) job();
      else atEnd.add(job);
    },
    after(ms, job, options) {
      if (isOver) return ENDED;
      const run = () => {
        timer.stop();
        return job();
      };
      const timer = bound(after(ms, run, options));
      return timer;
    },
    repeat: (ms, job) => (isOver ? ENDED : bound(repeat(ms, job))),
    own<State>(make: (connection: Connection) => State): State {
      if (!states.has(make)) states.set(make, make(connection));
      return states.get(make) as State;
    },
  };
  return connection;
}
