/** Requests that must reach the homeserver although they failed: saved with the state, and repeated until answered. */
import { after, type Timer } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import { statusOf } from './request-error.ts';

const FIRST_RETRY_MS = 5000;
const LAST_RETRY_MS = 600_000;
/** Each is left over from an operation whose other requests went through, so few ever wait. */
const MAX = 1000;

export interface UnsentRequest {
  path: string;
  body: object;
  /** Holds a password: it is not saved. */
  secret?: true;
}

export interface Outbox {
  add(request: UnsentRequest): void;
  /** Tries at once what waits, for example after a connect. */
  flush(): Promise<void>;
}

/** Any other refusal would be the same the next time. */
export function mayPassLater(error: unknown): boolean {
  const status = statusOf(error);
  return status === undefined || status === 408 || status === 429 || status >= 500;
}

type Needs = Pick<Client, '_authLost' | '_log' | '_post' | '_rtStop' | '_track' | 'unsent'>;

export function outbox(c: Needs): { outbox: Outbox } {
  let timer: Timer | null = null;
  let delay = FIRST_RETRY_MS;
  let running: Promise<void> | null = null;

  /** False when it has to be tried again. */
  async function post(request: UnsentRequest): Promise<boolean> {
    try {
      await c._post(request.path, request.body);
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
    add(request) {
      if (c.unsent.length >= MAX) c._log(`[sync] неотправленных запросов больше ${MAX}, старейший отброшен`);
      c.unsent = [...c.unsent, request].slice(-MAX);
      c._track({});
      retryLater();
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
