/**
 * Chunks that this client has put lately. Nothing may name them yet, so a clean-up could not know that they are needed.
 */
import { DAY_MS } from '@tarvesk/basics';

export class FreshChunks {
  readonly #putAt = new Map<string, number>();
  readonly #running = new Set<Promise<unknown>>();
  #cleaning: Promise<void> | null = null;

  async put(put: () => Promise<string | null>): Promise<string | null> {
    while (this.#cleaning) await this.#cleaning;
    const running = put();
    this.#running.add(running);
    try {
      const id = await running;
      if (id) this.#putAt.set(id, performance.now());
      return id;
    } finally {
      this.#running.delete(running);
    }
  }

  /** Runs the job between two chunks of whatever is being stored. */
  async whileNothingIsPut<T>(job: (fresh: string[]) => Promise<T>): Promise<T> {
    while (this.#cleaning) await this.#cleaning;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#cleaning = promise;
    try {
      await Promise.allSettled(this.#running);
      return await job(this.#ids());
    } finally {
      this.#cleaning = null;
      resolve();
    }
  }

  forget(ids: Iterable<string>): void {
    for (const id of ids) this.#putAt.delete(id);
  }

  #ids(): string[] {
    for (const [id, at] of this.#putAt) if (performance.now() - at > DAY_MS) this.#putAt.delete(id);
    return [...this.#putAt.keys()];
  }
}
