/** Which slices of a file have come back from the drive fleet. Those that a reader waits for come first. */
import { AppError, errorMessage } from '@tarvesk/basics';
import { COLD_CHUNK } from './media-index.ts';

export const sliceLength = (bytes: number, index: number): number =>
  Math.min(COLD_CHUNK, bytes - index * COLD_CHUNK);

export class Slices {
  readonly #bytes: number;
  readonly #state: ('missing' | 'coming' | 'here')[];
  #wanted = 0;
  #error: unknown;
  #waiting: (() => void)[] = [];

  constructor(bytes: number) {
    this.#bytes = bytes;
    this.#state = new Array(Math.max(1, Math.ceil(bytes / COLD_CHUNK))).fill('missing');
  }

  get error(): unknown {
    return this.#error;
  }

  /** The slice to fetch now; nothing when all are on their way, or one has failed. */
  next(): number | undefined {
    if (this.#error) return undefined;
    const later = this.#state.indexOf('missing', this.#wanted);
    const index = later < 0 ? this.#state.indexOf('missing') : later;
    if (index < 0) return undefined;
    this.#state[index] = 'coming';
    return index;
  }

  arrived(index: number): void {
    this.#state[index] = 'here';
    this.#wake();
  }

  fail(error: unknown): void {
    this.#error ??= error;
    this.#wake();
  }

  /** Resolves when the slice at `position` is here; gives how much of it follows. */
  async beyond(position: number): Promise<number> {
    const index = Math.floor(position / COLD_CHUNK);
    while (this.#state[index] !== 'here') {
      if (this.#error) throw new AppError(errorMessage(this.#error), { cause: this.#error });
      this.#wanted = index;
      await this.#change();
    }
    return index * COLD_CHUNK + sliceLength(this.#bytes, index) - position;
  }

  /** Resolves when anything is here. */
  async some(): Promise<void> {
    while (!this.#state.includes('here')) {
      if (this.#error) throw this.#error;
      await this.#change();
    }
  }

  #change = (): Promise<void> => new Promise((changed) => this.#waiting.push(changed));

  #wake(): void {
    for (const changed of this.#waiting.splice(0)) changed();
  }
}
