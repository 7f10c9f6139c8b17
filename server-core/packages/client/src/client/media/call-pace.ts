/** How fast an upload may go beside a running call, by the call's round-trip times. */
import { KIB } from '@tarvesk/basics';
import type { CallShape } from './types.ts';

const FLOOR = 24 * KIB;
const STEP = 16 * KIB;
const LONGEST_PAUSE_MS = 4000;

/** Asks the host for a round-trip time. 0 stands for no answer. */
function ask(source: unknown): number {
  try {
    const value = typeof source === 'function' ? Number(source()) : 0;
    return Number.isFinite(value) ? value : 0;
  } catch {
    return 0;
  }
}

export class CallPace {
  private readonly shape: CallShape;
  private readonly cap: number;
  /** The upload's pace in bytes a second. */
  private rate: number;

  constructor(shape: CallShape) {
    this.shape = shape;
    const start = (shape.video ? 64 : 128) * KIB;
    this.cap = 4 * start;
    this.rate = start;
  }

  /** How long an upload waits after a piece, so that the call keeps its share of the line. */
  pauseMs(bytes: number, tookMs: number): number {
    const rtt = ask(this.shape.rtt);
    const base = ask(this.shape.base);
    if (rtt > 0 && base > 0) {
      if (rtt > base + 120) this.rate = Math.max(FLOOR, this.rate * 0.6);
      else if (rtt < base + 50) this.rate = Math.min(this.cap, this.rate + STEP);
    }
    return Math.max(0, Math.min(LONGEST_PAUSE_MS, (bytes / this.rate) * 1000 - tookMs));
  }
}
