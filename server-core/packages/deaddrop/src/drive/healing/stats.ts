/** Counts what healing has done, for the public health document. */
import { BoundedMap, DAY_MS } from '@tarvesk/basics';

const MAX_COPIES = 50_000;
const MAX_DRIVES = 100_000;

interface DriveSpeed {
  /** How many bytes a second the drive takes: a moving average. */
  readonly bps: number;
  readonly fail: number;
}

export type Step = 'read' | 'xfer' | 'write';

export class HealStats {
  /** Copies made, and their bytes, since the start. */
  done = 0;
  bytes = 0;
  readonly timing: Record<Step, { n: number; ms: number }> = {
    read: { n: 0, ms: 0 },
    xfer: { n: 0, ms: 0 },
    write: { n: 0, ms: 0 },
  };
  readonly #speeds = new BoundedMap<string, DriveSpeed>({ max: MAX_DRIVES });
  #lastDay: { t: number; bytes: number }[] = [];

  /**
   * How fast a drive takes copies, and how many failed. Its owner sees both, and drives with few failures are read
   * first.
   */
  speedOf = (driveId: string): DriveSpeed => this.#speeds.get(driveId) ?? { bps: 0, fail: 0 };

  /** Notes a copy that was made or has failed. Older nodes don't tell its size, so `bytes` is 0 for them. */
  copied(driveId: string, bytes: number, ms: number, isMade: boolean): void {
    const { bps, fail } = this.speedOf(driveId);
    if (!isMade) {
      this.#speeds.set(driveId, { bps, fail: fail + 1 });
      return;
    }
    const sample = ms > 0 ? bytes / (ms / 1000) : 0;
    this.#speeds.set(driveId, { bps: Math.round(bps === 0 ? sample : 0.7 * bps + 0.3 * sample), fail });
    this.done++;
    if (bytes <= 0) return;
    this.bytes += bytes;
    this.#lastDay.push({ t: Date.now(), bytes });
  }

  async timed<T>(step: Step, work: () => Promise<T>): Promise<{ result: T; ms: number }> {
    const began = performance.now();
    const result = await work();
    const ms = performance.now() - began;
    this.timing[step].n++;
    this.timing[step].ms += ms;
    return { result, ms };
  }

  get done24h(): number {
    return this.#lastDay.length;
  }

  bytesSince = (time: number): number =>
    this.#lastDay.reduce((sum, { t, bytes }) => (t < time ? sum : sum + bytes), 0);

  trim(): void {
    this.#lastDay = this.#lastDay.filter(({ t }) => Date.now() - t < DAY_MS).slice(-MAX_COPIES);
  }
}
