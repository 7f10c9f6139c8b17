/** Cuts frames that are larger than a datagram, and puts them together again. */
import { concatBytes } from '@tarvesk/crypto/bytes';

const CHUNK_HEADER_BYTES = 4;
const CHUNK_BYTES = 1100;
const MAX_CHUNKS = 255;
/** How many unfinished frames are kept. One that has lost a chunk never becomes whole, so the oldest goes. */
const MAX_INCOMPLETE = 64;
/**
 * How long an unfinished frame is kept. Message ids repeat after some minutes, and a new frame must not be put together
 * with the rest of an old one.
 */
const MAX_AGE_MS = 5000;

/** The bodies of the datagrams that carry a frame. Throws for a frame that the format can't carry whole. */
export function cutFrame(frame: Uint8Array, messageId: number): Uint8Array[] {
  const count = Math.max(1, Math.ceil(frame.length / CHUNK_BYTES));
  if (count > MAX_CHUNKS) throw new RangeError(`кадр слишком большой для UDP (${frame.length})`);
  return Array.from({ length: count }, (_, index) => {
    const data = frame.subarray(index * CHUNK_BYTES, (index + 1) * CHUNK_BYTES);
    return concatBytes(Uint8Array.of(messageId, messageId >> 8, index, count), data);
  });
}

interface Incomplete {
  readonly chunks: (Uint8Array | undefined)[];
  missing: number;
  readonly since: number;
}

export class Reasm {
  readonly #frames = new Map<number, Incomplete>();
  readonly #now: () => number;

  constructor(now = () => performance.now()) {
    this.#now = now;
  }

  /** Takes a chunk as it stood in its datagram. Gives the frame that it completes, else null. */
  accept(body: Uint8Array): Uint8Array | null {
    const [low = 0, high = 0, index = 0, count = 0] = body;
    const length = body.length - CHUNK_HEADER_BYTES;
    // No client sends a chunk of this form, so it comes from a stranger.
    if (length < 0 || length > CHUNK_BYTES || index >= count) return null;
    const data = body.subarray(CHUNK_HEADER_BYTES);
    if (count === 1) return data;

    const id = low | (high << 8);
    const frame = this.#frameOf(id, count);
    if (frame.chunks[index]) return null;
    frame.chunks[index] = data;
    frame.missing--;
    if (frame.missing > 0) return null;
    this.#frames.delete(id);
    return concatBytes(...frame.chunks.filter((chunk) => chunk !== undefined));
  }

  #frameOf(id: number, count: number): Incomplete {
    const known = this.#frames.get(id);
    const since = this.#now();
    if (known?.chunks.length === count && since - known.since < MAX_AGE_MS) return known;
    const fresh = { chunks: new Array<Uint8Array | undefined>(count).fill(undefined), missing: count, since };
    this.#frames.delete(id);
    this.#frames.set(id, fresh);
    if (this.#frames.size > MAX_INCOMPLETE)
      for (const oldest of this.#frames.keys().take(1)) this.#frames.delete(oldest);
    return fresh;
  }
}
