/** Joins the pieces of a body as they arrive. */

const TOGETHER = 256;

/**
 * Joins small pieces now and then. A sender may cut a body into single bytes, and each piece takes hundreds of bytes of
 * memory.
 */
export class Pieces {
  readonly #joined: Buffer[] = [];
  #recent: Buffer[] = [];

  add(piece: Buffer): void {
    this.#recent.push(piece);
    if (this.#recent.length < TOGETHER) return;
    this.#joined.push(Buffer.concat(this.#recent));
    this.#recent = [];
  }

  whole(): Buffer {
    const pieces = [...this.#joined, ...this.#recent];
    // Most bodies come in one piece, which need not be copied.
    const [first] = pieces;
    return first && pieces.length === 1 ? first : Buffer.concat(pieces);
  }

  clear(): void {
    this.#joined.length = 0;
    this.#recent = [];
  }
}
