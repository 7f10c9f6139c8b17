/** Puts the packets of one stream back into their order, and waits only so long for one that is missing. */

interface Numbered {
  readonly idx: number;
  readonly payload: Uint8Array;
}

const DEPTH = 8;

export class JitterBuffer<Packet extends Numbered = Numbered> {
  readonly #onOrdered: (payload: Uint8Array, packet: Packet) => void;
  readonly #depth: number;
  readonly #waiting = new Map<number, Packet>();
  #lastEmitted = -1;

  constructor(
    onOrdered: (payload: Uint8Array, packet: Packet) => void,
    { depth = DEPTH }: { readonly depth?: number } = {},
  ) {
    this.#onOrdered = onOrdered;
    this.#depth = depth;
  }

  get lastEmitted(): number {
    return this.#lastEmitted;
  }

  push(packet: Packet): void {
    if (packet.idx <= this.#lastEmitted) return;
    this.#waiting.set(packet.idx, packet);
    if (this.#waiting.size > this.#depth) this.skipHole();
    else this.#releaseNext();
  }

  /** Gives up the packets missing before the first one that waits. */
  skipHole(): void {
    if (this.#waiting.size === 0) return;
    this.#lastEmitted = Math.min(...this.#waiting.keys()) - 1;
    this.#releaseNext();
  }

  /** Releases all that waits, whatever is missing between. */
  flush(): void {
    while (this.#waiting.size > 0) this.skipHole();
  }

  #releaseNext(): void {
    for (;;) {
      const packet = this.#waiting.get(this.#lastEmitted + 1);
      if (!packet) return;
      this.#waiting.delete(packet.idx);
      this.#lastEmitted = packet.idx;
      try {
        this.#onOrdered(packet.payload, packet);
      } catch {
        // A frame that the host app can't play must not hold up the next.
      }
    }
  }
}
