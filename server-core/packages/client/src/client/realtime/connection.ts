/** What belongs to one connection of the live link: made anew with each, and ended with it. */
import { after, repeat, type Timer } from '../../util/timers.ts';

/** From the connect on, also while the line is down, until the next connect or the host's disconnect. */
export interface Connection {
  /** By the clock that only runs forward. */
  readonly begunAt: number;
  /** When something came last, and when the last ping went out, by that clock. */
  heardAt: number;
  pingedAt: number;
  answersPings: boolean;
  /** Message and edit frames counted during catch-up. */
  burst: number;
  /** Paths that an older homeserver doesn't know. A proxy may say so while it is only being started. */
  readonly unknownPaths: Set<string>;
  readonly isOver: boolean;
  end(): void;
  /** Runs at once when it is over already. */
  onEnd(job: () => void): void;
  /** Timers that end with it. */
  readonly after: typeof after;
  readonly repeat: typeof repeat;
  /** What a feature remembers of this connection: the same function gets the same object until the next one. */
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
