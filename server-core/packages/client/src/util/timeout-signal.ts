/** A request's time-out, also on platforms that lack the ready-made signal. */
import { after } from './timers.ts';

export function timeoutSignal(ms: number): AbortSignal {
  if ('timeout' in AbortSignal) return AbortSignal.timeout(ms);
  const controller = new AbortController();
  after(ms, () => controller.abort());
  return controller.signal;
}
