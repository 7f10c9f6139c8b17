/**
 * Judges whether packets of a call get lost. Nobody reports that, so it looks for gaps and doubled packets in what the
 * peer sends.
 */
import type { MediaPacket } from '@tarvesk/transport';

const WINDOW = 100;
const LOST = 3;
/** With this many doubled packets in a window, the peer is sending twice: it misses some of this device's packets. */
const DOUBLED = 50;
/** After this many windows without losses and doubled packets, each packet is sent only once again. */
const CLEAN_WINDOWS = 4;

export const FRAME_MS = 20;
/** After a pause in speech that is longer than this, the next packet's delay is unknown. */
const PAUSE_MS = 200;
/** A packet that comes so much later than the quickest has waited in a full queue, which loses others. */
const LATE_MS = 300;
const LATE_PACKETS = 50;
const CALM_MS = 60_000;
/** Allows for two clocks that don't run alike. In a long call their difference alone would look like a growing queue. */
const CLOCK_DRIFT = 0.001;

export interface LossWatch {
  /** Whether so many packets get lost that sending each twice helps. */
  readonly isHigh: boolean;
  heard(packet: Pick<MediaPacket, 'idx' | 'ssrc'>): void;
  /** To be called when UDP takes over from the relay: packets that went over the relay are not lost. */
  restart(): void;
}

export function lossWatch(now: () => number): LossWatch {
  let isHigh = false;
  let stream: number | null = null;
  let first = 0;
  const seen = new Set<number>();
  let doubles = 0;
  let clean = 0;

  let last = 0;
  let lastAt = Number.NEGATIVE_INFINITY;
  /** How much later than the quickest packet the last one came, ms. */
  let delay = 0;
  let late = 0;
  let calmUntil = Number.NEGATIVE_INFINITY;

  /** Stops sending twice when packets wait in a queue, since that fills it. The peer then stops as well. */
  function noteDelay(idx: number): void {
    if (idx <= last) return;
    const at = now();
    const sinceLast = at - lastAt;
    const behind = sinceLast * (1 - CLOCK_DRIFT) - (idx - last) * FRAME_MS;
    delay = sinceLast > PAUSE_MS ? 0 : Math.max(0, delay + behind);
    [last, lastAt] = [idx, at];
    late = delay > LATE_MS ? late + 1 : 0;
    if (late < LATE_PACKETS) return;
    isHigh = false;
    calmUntil = at + CALM_MS;
  }

  function judgeWindow(): void {
    const isBad = WINDOW + 1 - seen.size >= LOST || doubles >= DOUBLED;
    clean = isBad ? 0 : clean + 1;
    if (isBad) isHigh = now() > calmUntil;
    else if (clean >= CLEAN_WINDOWS) isHigh = false;
  }

  return {
    get isHigh() {
      return isHigh;
    },
    heard({ ssrc, idx }) {
      if (ssrc !== stream || idx - first >= 2 * WINDOW) {
        // The peer has begun another stream, or made a pause.
        [stream, first, doubles] = [ssrc, idx, 0];
        [last, lastAt] = [idx - 1, Number.NEGATIVE_INFINITY];
        seen.clear();
      }
      noteDelay(idx);
      if (idx < first) return;
      if (seen.has(idx)) doubles++;
      seen.add(idx);
      if (idx - first < WINDOW) return;
      judgeWindow();
      [first, doubles] = [idx + 1, 0];
      seen.clear();
    },
    restart() {
      stream = null;
    },
  };
}
