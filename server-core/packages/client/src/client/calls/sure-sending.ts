/** Sends a call's signal until it has arrived: without it the other side would go on ringing or listening. */
import { pause } from '../../util/timers.ts';
import { isOut } from '../messages/send.ts';
import type { SendResult } from '../messages/types.ts';

const LONGEST_MS = 60_000;
const LONGEST_PAUSE_MS = 8000;

/**
 * Repeats `send` for a minute until it succeeds, even while an attempt still waits: after a change of network the old connection
 * takes everything and answers nothing. Each attempt uses the same message id.
 */
export async function sendSurely(
  send: () => Promise<SendResult>,
  isWanted: () => boolean = () => true,
): Promise<SendResult> {
  const settled = Promise.withResolvers<SendResult>();
  const attempt = async (): Promise<SendResult> => {
    const result = await send();
    if (isOut(result) || result.gone) settled.resolve(result);
    return result;
  };
  const start = performance.now();
  for (let wait = 1000; ; wait = Math.min(2 * wait, LONGEST_PAUSE_MS)) {
    const latest = attempt();
    latest.catch(settled.reject);
    const isLast = performance.now() - start + wait > LONGEST_MS;
    const result = await Promise.race([settled.promise, isLast ? latest : pause(wait)]);
    if (result) return result;
    if (!isWanted()) return Promise.race([settled.promise, latest]);
  }
}
