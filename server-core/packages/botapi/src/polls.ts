/** Lets the requests of bot programs wait for the next update. */
import { EventEmitter, once } from 'node:events';

export type Polls = ReturnType<typeof createPolls>;

export function createPolls() {
  // The event 'error' ends all waits. Node.js throws it when nobody listens, so there is always a listener.
  const updates = new EventEmitter().setMaxListeners(0).on('error', () => {});
  let ended = false;
  return {
    wake: (botId: number) => void updates.emit(`${botId}`),
    /** Resolves when something comes for the bot, the time is up, or the caller has gone. */
    async wait(botId: number, ms: number, gone: AbortSignal): Promise<void> {
      const signal = AbortSignal.any([gone, AbortSignal.timeout(Math.ceil(ms))]);
      if (!ended) await once(updates, `${botId}`, { signal }).catch(() => {});
    },
    /** Ends all waiting requests, and lets later ones wait no more. */
    end() {
      ended = true;
      updates.emit('error');
    },
  };
}
