/** A signal that ends a request after a time, also on platforms without `AbortSignal.timeout`. */
import { after } from './timers.ts';

export function timeoutSignal(ms: number): AbortSignal {
  if ('timeout' in AbortSignal) return AbortSignal.timeout(ms);
  const controller = new AbortController();
  after(ms, () => controller.abort());
  return controller.signal;
}
