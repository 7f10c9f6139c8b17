/**
 * The time-out of requests follows the network: it grows with each silence, up to 90 seconds, and is back at ten seconds or
 * more with the first answer.
 */
import type { CountingFetch } from '../../traffic/metered-fetch.ts';
import { after } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import { offline, timeoutError } from './request-error.ts';
import type { Net } from './types.ts';

const MIN_MS = 10_000;
const MAX_MS = 90_000;
const MAX_SAMPLE_MS = 120_000;
/** For each of so many bytes a request gets one second more. */
const BYTES_PER_SECOND = 8192;

const clamp = (ms: number): number => Math.min(MAX_MS, Math.max(MIN_MS, ms));
const movingMs = (bytes: number): number => 1000 * Math.ceil(bytes / BYTES_PER_SECOND);
export const smooth = (old: number | undefined, sample: number): number =>
  old === undefined ? sample : Math.round(0.7 * old + 0.3 * sample);

/** Fetches an address, and fails when no answer has begun in time. */
export async function fetchWithin(
  fx: CountingFetch,
  url: string,
  options: RequestInit,
  ms: number,
): Promise<Response> {
  const abort = new AbortController();
  const end = after(ms, () => abort.abort(timeoutError(ms)));
  try {
    return await fx(url, { ...options, signal: abort.signal });
  } catch (error) {
    throw abort.signal.aborted ? timeoutError(ms) : offline(error);
  } finally {
    end.stop();
  }
}

type TimeoutsApi = Pick<Net, 'timeoutMs' | 'widenTimeout' | 'settleTimeout' | 'noteRtt'>;

export function timeouts(c: Client): TimeoutsApi {
  let isSilent = false;

  return {
    timeoutMs: (bytes = 0) => clamp(c.net.timeoutBaseMs ?? MIN_MS) + movingMs(bytes),

    widenTimeout() {
      isSilent = true;
      c.net.timeoutBaseMs = clamp(2 * (c.net.timeoutBaseMs ?? MIN_MS));
    },

    settleTimeout() {
      c.net.timeoutBaseMs = clamp(2 * (c.net.rttMs ?? 0));
      if (!isSilent) return;
      isSilent = false;
      c.link.lineIsBack();
    },

    noteRtt(ms) {
      if (ms >= 0 && ms <= MAX_SAMPLE_MS) c.net.rttMs = smooth(c.net.rttMs || undefined, ms);
    },
  };
}
