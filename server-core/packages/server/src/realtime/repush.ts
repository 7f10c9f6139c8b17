/** Sends devices in acknowledgement mode again what they have not confirmed. */
import { runPaced } from '@tarvesk/platform';
import { numberFromEnv } from '../config/sources.ts';
import type { Store } from '../store/index.ts';
import { type ClientSocket, sendFrame, sendText } from './client-socket.ts';
import { messageFrame } from './frames.ts';
import type { LiveSockets } from './live.ts';
import { isFull, type WaitingStore, waitingEvents, waitingMessages } from './waiting.ts';

/** How long a device may take to confirm. */
export const repushMsFromEnv = (): number => numberFromEnv('TARVESK_REPUSH_MS', 20_000, 500);
export const repushEveryMs = (repushMs: number): number =>
  Math.min(5000, Math.max(250, Math.floor(repushMs / 2)));

interface RepushOptions {
  store: WaitingStore & Pick<Store, 'getAck'>;
  live: Pick<LiveSockets, 'sockets'>;
  repushMs: number;
  now: () => number;
}

export function createRepush({ store, live, repushMs, now }: RepushOptions): {
  repushUnacked(): Promise<void>;
} {
  /** A time in the future was noted before the clock was set back. */
  const isPast = (at: number): boolean => Math.abs(now() - at) >= repushMs;

  function repush(socket: ClientSocket): void {
    const time = now();
    // What has only just gone out may still be being written by the device.
    const isDue = ({ at }: { at: number }) => isPast(at);
    socket._pushAt = time;

    const from = store.getAck(socket._userId, socket._deviceId) ?? 0;
    for (const entry of waitingMessages(store, socket, from)) {
      if (!isDue(entry)) continue;
      if (!sendText(socket, messageFrame(entry.text, entry.seq, entry.at, true)) || isFull(socket)) return;
    }
    for (const event of waitingEvents(store, socket, { advance: false, now: time })) {
      // Older clients never confirm removals: they are told anew when they connect, and no more often.
      if (event.kind === 'removal') continue;
      if (isDue(event) && !sendFrame(socket, { ...event.frame, repush: true })) return;
    }
  }

  function* pass(): Generator<number> {
    for (const socket of live.sockets()) {
      // A socket that still carries the last batch needs time, not the same frames again.
      if (socket._ack && isPast(socket._pushAt) && socket.bufferedAmount === 0) repush(socket);
      yield 1;
    }
  }

  return { repushUnacked: () => runPaced(pass()) };
}
