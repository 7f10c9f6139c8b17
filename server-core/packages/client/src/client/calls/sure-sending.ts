/** Sends a signal that must not get lost: nobody else repeats it, and the other side would go on ringing or listening. */
import { pause } from '../../util/timers.ts';
import type { SendResult } from '../types/api-messages.ts';

const LONGEST_MS = 60_000;
const LONGEST_PAUSE_MS = 8000;

export const isOut = ({ delivered, queued }: SendResult): boolean => delivered || queued;

/** `send` repeats the same message id. */
export async function sendSurely(
  send: () => Promise<SendResult>,
  isWanted: () => boolean = () => true,
): Promise<SendResult> {
  const start = performance.now();
  for (let wait = 1000; ; wait = Math.min(2 * wait, LONGEST_PAUSE_MS)) {
    const result = await send();
    if (isOut(result) || result.gone) return result;
    if (performance.now() - start + wait > LONGEST_MS) return result;
    await pause(wait);
    if (!isWanted()) return result;
  }
}
