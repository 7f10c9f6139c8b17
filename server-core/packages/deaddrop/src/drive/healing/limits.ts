/** Limits how much memory, and how many bytes a second, healing takes on a node. */
import { setTimeout as wait } from 'node:timers/promises';
import { within } from '@tarvesk/basics';

const LONGEST_WAIT_MS = 60_000;
const LONGEST_PAUSE_MS = 2000;
const SECOND = 1000;

export class HealLimits {
  readonly #mem: number;
  readonly #bps: number;
  #held = 0;
  #freed = Promise.withResolvers<void>();
  #window = { at: 0, bytes: 0 };

  constructor({ HEAL_MEM, HEAL_BPS }: { HEAL_MEM: number; HEAL_BPS: number }) {
    this.#mem = HEAL_MEM;
    this.#bps = HEAL_BPS;
  }

  /** Runs `work` once there is memory for its bytes, and after a minute in any case: healing must go on. */
  async holding<T>(bytes: number, work: () => Promise<T>): Promise<T> {
    // A chunk that is larger than the whole limit would wait for ever.
    if (bytes <= 0 || bytes >= this.#mem) return work();
    const deadline = Date.now() + LONGEST_WAIT_MS;
    while (this.#held + bytes > this.#mem && Date.now() < deadline)
      await within(deadline - Date.now(), this.#freed.promise);
    this.#held += bytes;
    try {
      return await work();
    } finally {
      this.#held -= bytes;
      this.#freed.resolve();
      this.#freed = Promise.withResolvers();
    }
  }

  /** Waits when this node's healing has sent more bytes in a second than the limit allows. */
  async throttle(bytes: number): Promise<void> {
    if (!(this.#bps > 0)) return;
    const now = Date.now();
    if (now - this.#window.at >= SECOND) this.#window = { at: now, bytes: 0 };
    this.#window.bytes += bytes;
    const over = this.#window.bytes - this.#bps;
    if (over <= 0) return;
    await wait(Math.min(LONGEST_PAUSE_MS, Math.ceil((over / this.#bps) * SECOND)));
    this.#window = { at: Date.now(), bytes: 0 };
  }
}
