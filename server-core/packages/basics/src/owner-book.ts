/** How much of a store each owner takes up (an address, a user, a homeserver), so that none fills it alone. */

export interface Share {
  bytes: number;
  entries: number;
}

const NOTHING: Share = { bytes: 0, entries: 0 };

export class OwnerBook {
  readonly #most: Share;
  readonly #held = new Map<string, Share>();
  /** In all, also of what has no owner. */
  bytes = 0;

  constructor({ bytes = Number.POSITIVE_INFINITY, entries = Number.POSITIVE_INFINITY }: Partial<Share>) {
    this.#most = { bytes, entries };
  }

  /** What has no owner, such as records from before the book, always has room. */
  hasRoom(owner: string | undefined, bytes: number): boolean {
    if (owner === undefined) return true;
    const held = this.#held.get(owner) ?? NOTHING;
    return held.bytes + bytes <= this.#most.bytes && held.entries < this.#most.entries;
  }

  /** `sign` is 1 for an entry that comes, and -1 for one that goes. */
  change(owner: string | undefined, bytes: number, sign: 1 | -1): void {
    this.bytes += sign * bytes;
    if (owner === undefined) return;
    const held = this.#held.get(owner) ?? NOTHING;
    const next = { bytes: held.bytes + sign * bytes, entries: held.entries + sign };
    if (next.entries > 0) this.#held.set(owner, next);
    else this.#held.delete(owner);
  }
}
