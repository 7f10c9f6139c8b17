/** What healing has done, for the health document. */
import { DAY_MS } from '@tarvesk/basics';

const MAX_COPIES = 50_000;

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
  #lastDay: { t: number; bytes: number }[] = [];

  /** An older node doesn't tell how large its copy was. */
  copied(bytes: number): void {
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

  trim(now = Date.now()): void {
    this.#lastDay = this.#lastDay.filter(({ t }) => now - t < DAY_MS).slice(-MAX_COPIES);
  }
}
