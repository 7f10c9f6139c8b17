/** Whether the packets of a call get lost on their way. The sender is not told: it concludes from what arrives. */
import type { MediaPacket } from '@tarvesk/transport';

const WINDOW = 100;
const LOST = 3;
/** The peer sends its packets twice: it misses some of ours. */
const DOUBLED = 50;

export interface LossWatch {
  /** Stays: both sides would otherwise start and stop by each other. */
  readonly isHigh: boolean;
  heard(packet: Pick<MediaPacket, 'idx' | 'ssrc'>): void;
  /** What was not sent this way is not lost. */
  restart(): void;
}

export function lossWatch(): LossWatch {
  let isHigh = false;
  let stream: number | null = null;
  let first = 0;
  const seen = new Set<number>();
  let doubles = 0;

  return {
    get isHigh() {
      return isHigh;
    },
    heard({ ssrc, idx }) {
      if (isHigh) return;
      if (ssrc !== stream || idx - first >= 2 * WINDOW) {
        // Another stream, or a pause.
        [stream, first, doubles] = [ssrc, idx, 0];
        seen.clear();
      }
      if (idx < first) return;
      if (seen.has(idx)) doubles++;
      seen.add(idx);
      if (idx - first < WINDOW) return;
      isHigh = WINDOW + 1 - seen.size >= LOST || doubles >= DOUBLED;
      [first, doubles] = [idx + 1, 0];
      seen.clear();
    },
    restart() {
      stream = null;
    },
  };
}
