/** Puts a body together as it arrives. */

const TOGETHER = 256;

/** A sender may cut a body into single bytes, and each piece kept for itself takes hundreds of bytes more. */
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
    return Buffer.concat([...this.#joined, ...this.#recent]);
  }

  clear(): void {
    this.#joined.length = 0;
    this.#recent = [];
  }
}
