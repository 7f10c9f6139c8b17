/** Reads a reply's JSON body under an idle time-out: one stalled body would hold up whatever waits for it. */
import { type Fields, fieldsOf, parseJson } from '@tarvesk/wire';
import { after, type Timer } from '../../util/timers.ts';
import { timeoutError } from './request-error.ts';

/** `moreMs` is asked when the time is up: how much longer there is reason to wait. */
export const within = <T>(promise: Promise<T>, ms: number, moreMs = (): number => 0): Promise<T> =>
  new Promise((resolve, reject) => {
    const wait = (time: number): Timer =>
      after(time, () => {
        const more = moreMs();
        if (more > 0) timer = wait(more);
        else reject(timeoutError(ms));
      });
    let timer = wait(ms);
    promise.then(resolve, reject).finally(() => timer.stop());
  });

/**
 * A body that is not a JSON object counts as an empty one; a body that breaks off is an error, and so is one of more than
 * `limit` characters: who asks strangers names one.
 */
export async function readJson(
  response: Response,
  idleMs: number,
  limit = Number.POSITIVE_INFINITY,
): Promise<Fields> {
  const reader = response.body?.getReader();
  if (!reader) return {};
  const decoder = new TextDecoder();
  let text = '';
  try {
    for (;;) {
      const { done, value } = await within(reader.read(), idleMs);
      if (done) return fieldsOf(parseJson(text + decoder.decode()));
      text += decoder.decode(value, { stream: true });
      if (text.length > limit) throw new Error('Слишком длинный ответ');
    }
  } catch (error) {
    reader.cancel().catch(() => {});
    throw error;
  }
}
