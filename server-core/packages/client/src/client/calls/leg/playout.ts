/** Gives the host app the peer's media in order, and follows the peer when he begins a new stream. */
import { JitterBuffer, type MediaPacket } from '@tarvesk/transport';
import { alarm } from '../../../util/timers.ts';

/**
 * How long a stream must be silent before another is followed, as after a restart of the peer's app. Until then, a
 * second device that has answered isn't heard.
 */
const SILENT_MS = 1000;
/** How long a packet waits for a missing one. Without this limit the last words before a pause would be heard after it. */
const WAIT_MS = 200;

export interface Playout {
  take(packet: MediaPacket): void;
  /** Gives out the packets that wait, and ignores later ones. */
  end(): void;
}

export function playout(onMedia: (payload: Uint8Array) => unknown, now = () => performance.now()): Playout {
  let ssrc: number | null = null;
  let heardAt = 0;
  let buffer = newBuffer();
  let hasEnded = false;
  /** When packets arrived that wait for a missing one, in the order of arrival. */
  const waiting = new Map<number, number>();
  const timer = alarm();

  function newBuffer(): JitterBuffer<MediaPacket> {
    return new JitterBuffer<MediaPacket>((payload, { idx }) => {
      waiting.delete(idx);
      onMedia(payload);
    });
  }

  function watchHole(): void {
    timer.stop();
    const [oldest] = waiting.values();
    if (oldest !== undefined) timer.set(Math.max(0, oldest + WAIT_MS - now()), skipHoles);
  }

  function skipHoles(): void {
    // A timer may fire a millisecond early.
    for (let [oldest] = waiting.values(); oldest !== undefined && now() - oldest >= WAIT_MS - 1; ) {
      buffer.skipHole();
      [oldest] = waiting.values();
    }
    watchHole();
  }

  return {
    take(packet) {
      if (hasEnded) return;
      const at = now();
      if (packet.ssrc !== ssrc) {
        if (ssrc !== null && at - heardAt < SILENT_MS) return;
        buffer.flush();
        buffer = newBuffer();
        ssrc = packet.ssrc;
      }
      heardAt = at;
      if (packet.idx > buffer.lastEmitted && !waiting.has(packet.idx)) waiting.set(packet.idx, at);
      buffer.push(packet);
      if (waiting.size > 0 || timer.isSet) watchHole();
    },

    end() {
      hasEnded = true;
      buffer.flush();
      timer.stop();
    },
  };
}
