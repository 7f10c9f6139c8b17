/** Whether the packets of a call get lost on their way. The sender is not told: it concludes from what arrives. */
import type { MediaPacket } from '@tarvesk/transport';

const WINDOW = 100;
const LOST = 3;
/** The peer sends its packets twice: it misses some of ours. */
const DOUBLED = 50;
/** Windows without either, after which once is enough again. The peer needs some to notice that we send twice. */
const CLEAN_WINDOWS = 4;

export const FRAME_MS = 20;
/** After a pause in speech nobody can tell how long the next packet was on its way. */
const PAUSE_MS = 200;
/** A packet that comes so much later than the quickest has waited in a queue. Lost ones found no room there. */
const LATE_MS = 300;
const LATE_PACKETS = 50;
const CALM_MS = 60_000;
/** Two clocks never run alike: in a long call their difference alone would look like a queue. */
const CLOCK_DRIFT = 0.001;

export interface LossWatch {
  /** Sending twice helps. */
  readonly isHigh: boolean;
  heard(packet: Pick<MediaPacket, 'idx' | 'ssrc'>): void;
  /** When UDP takes over from the relay: the packets that went there are not lost. */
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
  /** How much later than the quickest the last packet came. */
  let delay = 0;
  let late = 0;
  let calmUntil = Number.NEGATIVE_INFINITY;

  /** Sending twice is what fills a queue. The peer, who hears everything once then, stops as well. */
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
        // Another stream, or a pause.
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
