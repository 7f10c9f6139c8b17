/** Sends devices again what they have not confirmed in time. */
import { runPaced } from '@tarvesk/platform';
import { numberFromEnv } from '../config/sources.ts';
import type { Store } from '../store/index.ts';
import { type ClientSocket, sendText } from './client-socket.ts';
import { messageFrame } from './frames.ts';
import type { LiveSockets } from './live.ts';
import { BACKLOG_BYTES, type WaitingStore, waitingEvents, waitingMessages } from './waiting.ts';

/** After so long without a confirmation a message is sent again. */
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
  /** Whether a record is old enough to be sent again. A time in the future is from before the clock was set back. */
  const isPast = (at: number): boolean => Math.abs(now() - at) >= repushMs;

  function* unconfirmed(socket: ClientSocket): Generator<{ at: number; frame: string }> {
    const from = store.getAck(socket._userId, socket._deviceId) ?? 0;
    for (const { text, seq, at } of waitingMessages(store, socket, from)) {
      if (seq <= socket._leftUpTo) break;
      yield { at, frame: messageFrame(text, seq, at, true) };
    }
    for (const { frame, at } of waitingEvents(store, socket, { advance: false }))
      yield { at, frame: JSON.stringify({ ...frame, repush: true }) };
  }

  /**
   * Sends a ping behind the unconfirmed frames. On a slow line they may be on their way for minutes. Once the ping is
   * answered, they have arrived.
   */
  function ask(socket: ClientSocket): void {
    if (!unconfirmed(socket).some(({ at }) => isPast(at))) return;
    socket._askedAt = now();
    socket._hasAnswered = false;
    socket.ping(String(socket._askedAt));
  }

  function repush(socket: ClientSocket): void {
    const { _askedAt: askedAt } = socket;
    socket._askedAt = 0;
    let sent = 0;
    for (const { at, frame } of unconfirmed(socket)) {
      if (at > askedAt && at <= now()) continue;
      sent += frame.length;
      if (!sendText(socket, frame) || sent > BACKLOG_BYTES) return;
    }
  }

  function* pass(): Generator<number> {
    for (const socket of live.sockets()) {
      if (socket._ack && isPast(socket._pushAt) && (!socket._askedAt || socket._hasAnswered)) {
        socket._pushAt = now();
        if (socket._askedAt) repush(socket);
        else ask(socket);
      }
      yield 1;
    }
  }

  return { repushUnacked: () => runPaced(pass()) };
}
