/**
 * Keeps track of which parts of a file have come back from the distributed drive. Parts that a reader waits for are
 * fetched first.
 */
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

  /** The part to fetch next. Undefined when all are on their way, or when one has failed. */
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

  /** Waits for the part that holds `position`, and gives how many of its bytes follow from there. */
  async beyond(position: number): Promise<number> {
    const index = Math.floor(position / COLD_CHUNK);
    await this.until(() => {
      if (this.#state[index] !== 'here') this.#wanted = index;
      return this.#state[index] === 'here';
    });
    return index * COLD_CHUNK + sliceLength(this.#bytes, index) - position;
  }

  /** Resolves when the first part is here. */
  some = (): Promise<void> => this.until(() => this.#state.includes('here'));
}
