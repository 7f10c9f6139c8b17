/** Requests whose bodies are bytes. */
import type { CountingFetch } from '../../traffic/metered-fetch.ts';
import { after } from '../../util/timers.ts';
import { timeoutError } from '../net/request-error.ts';

/** Fails when the reply has not begun in time. */
export async function rawFetch(
  fx: CountingFetch,
  url: string,
  options: RequestInit,
  stallMs: number,
): Promise<Response> {
  const abort = new AbortController();
  const timer = after(stallMs, () => abort.abort(timeoutError(stallMs)));
  try {
    return await fx(url, { ...options, signal: abort.signal });
  } finally {
    timer.stop();
  }
}
