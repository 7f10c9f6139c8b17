/** Which slices of a file have come back from the drive fleet. Those that a reader waits for come first. */
import { COLD_CHUNK } from './media-index.ts';
import { Arriving } from './readers.ts';

export const sliceLength = (bytes: number, index: number): number =>
  Math.min(COLD_CHUNK, bytes - index * COLD_CHUNK);

export class Slices extends Arriving {
  readonly #bytes: number;
  readonly #state: ('missing' | 'coming' | 'here')[];
  #wanted = 0;

  constructor(bytes: number) {
    super();
    this.#bytes = bytes;
    this.#state = new Array(Math.max(1, Math.ceil(bytes / COLD_CHUNK))).fill('missing');
  }

  /** The slice to fetch now; nothing when all are on their way, or one has failed. */
  next(): number | undefined {
    if (this.error) return undefined;
    const later = this.#state.indexOf('missing', this.#wanted);
    const index = later < 0 ? this.#state.indexOf('missing') : later;
    if (index < 0) return undefined;
    this.#state[index] = 'coming';
    return index;
  }

  arrived(index: number): void {
    this.#state[index] = 'here';
    this.changed();
  }

  /** Resolves when the slice at `position` is here; gives how much of it follows. */
  async beyond(position: number): Promise<number> {
    const index = Math.floor(position / COLD_CHUNK);
    await this.until(() => {
      if (this.#state[index] !== 'here') this.#wanted = index;
      return this.#state[index] === 'here';
    });
    return index * COLD_CHUNK + sliceLength(this.#bytes, index) - position;
  }

  /** Resolves when anything is here. */
  some = (): Promise<void> => this.until(() => this.#state.includes('here'));
}
