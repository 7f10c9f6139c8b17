/** A request's time-out, also on platforms that lack the ready-made signal. */
import { after } from './timers.ts';

/** Undefined where nothing can end a request. */
export function timeoutSignal(ms: number): AbortSignal | undefined {
  try {
    return AbortSignal.timeout(ms);
  } catch {}
  try {
    const controller = new AbortController();
    after(ms, () => controller.abort());
    return controller.signal;
  } catch {
    return undefined;
  }
}
