/** How much of the store the packets of each sender's address take up, so that no stranger fills it alone. */

interface Share {
  bytes: number;
  entries: number;
}

const NOTHING: Share = { bytes: 0, entries: 0 };

export class Shares {
  readonly #most: Share;
  readonly #held = new Map<string, Share>();

  constructor(most: Share) {
    this.#most = most;
  }

  hasRoom(from: string | undefined, bytes: number): boolean {
    if (from === undefined) return true;
    const held = this.#held.get(from) ?? NOTHING;
    return held.bytes + bytes <= this.#most.bytes && held.entries < this.#most.entries;
  }

  change(from: string | undefined, { bytes, entries }: Partial<Share>): void {
    if (from === undefined) return;
    const held = this.#held.get(from) ?? NOTHING;
    const next = { bytes: held.bytes + (bytes ?? 0), entries: held.entries + (entries ?? 0) };
    if (next.entries > 0) this.#held.set(from, next);
    else this.#held.delete(from);
  }
}
