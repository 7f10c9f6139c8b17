/** Requests that must reach the homeserver although they failed: saved with the state, and repeated until answered. */
import { after, type Timer } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import { SEND_PATH } from './paths.ts';
import { postEnvelope } from './post-envelope.ts';
import { statusOf } from './request-error.ts';

const FIRST_RETRY_MS = 5000;
const LAST_RETRY_MS = 600_000;
/** Each is left over from an operation whose other requests went through, so few ever wait. */
const MAX = 1000;
/** A sender does not wait longer for the host's storage. */
const STORING_MS = 5000;

export interface UnsentRequest {
  path: string;
  body: object;
  /** Holds a password: it is not saved. */
  secret?: true;
}

export interface Outbox {
  /** Returns once the host has stored them, or has not for a while: until then its end would lose them. */
  add(...requests: UnsentRequest[]): Promise<void>;
  /** Tries at once what waits, for example after a connect. */
  flush(): Promise<void>;
}

/** Any other refusal would be the same the next time. */
export function mayPassLater(error: unknown): boolean {
  const status = statusOf(error);
  return status === undefined || status === 408 || status === 429 || status >= 500;
}

type Needs = Pick<Client, '_authLost' | '_log' | '_post' | '_rtStop' | '_track' | 'commit' | 'unsent'>;

export function outbox(c: Needs): { outbox: Outbox } {
  let timer: Timer | null = null;
  let delay = FIRST_RETRY_MS;
  let running: Promise<void> | null = null;

  /** False when it has to be tried again. */
  async function post(request: UnsentRequest): Promise<boolean> {
    try {
      const { path, body } = request;
      await (path === SEND_PATH ? postEnvelope(c, body) : c._post(path, body));
    } catch (error) {
      if (c._authLost || mayPassLater(error)) return false;
    }
    c.unsent = c.unsent.filter((waiting) => waiting !== request);
    // The saved state still has it.
    c._track({});
    return true;
  }

  async function postAll(): Promise<void> {
    for (const request of c.unsent) {
      if (await post(request)) delay = FIRST_RETRY_MS;
    }
  }

  function retryLater(): void {
    if (c.unsent.length === 0 || c._rtStop || c._authLost) return;
    timer ??= after(delay, () => {
      timer = null;
      return outbox.flush();
    });
    delay = Math.min(delay * 2, LAST_RETRY_MS);
  }

  const outbox: Outbox = {
    async add(...requests) {
      if (requests.length === 0) return;
      const { length } = c.unsent;
      if (length + requests.length > MAX)
        c._log(`[sync] неотправленных запросов больше ${MAX}, старейшие отброшены`);
      c.unsent = [...c.unsent, ...requests].slice(-MAX);
      retryLater();
      const { promise, resolve } = Promise.withResolvers<void>();
      c._track({ stored: resolve });
      void c.commit({ force: true });
      const limit = after(STORING_MS, resolve);
      await promise;
      limit.stop();
    },

    flush() {
      timer?.stop();
      timer = null;
      running ??= postAll().finally(() => {
        running = null;
        retryLater();
      });
      return running;
    },
  };
  return { outbox };
}
