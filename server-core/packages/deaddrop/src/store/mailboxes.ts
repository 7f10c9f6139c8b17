/** Knows which packets wait in each mailbox. */
import { Holdings } from './holdings.ts';
import type { HeldBlob } from './types.ts';

const EMPTY = new Holdings();

/** A mailbox exists while a packet waits in it. */
export class Mailboxes {
  readonly #mailboxes = new Map<string, Holdings>();

  get size(): number {
    return this.#mailboxes.size;
  }

  in = (mailbox: string): Holdings => this.#mailboxes.get(mailbox) ?? EMPTY;

  /** `sign` is 1 for a blob that comes, and -1 for one that goes. */
  change(msgId: string, blob: HeldBlob, sign: 1 | -1): void {
    const held = this.#mailboxes.get(blob.mailbox) ?? new Holdings();
    held.change(msgId, blob, sign);
    if (held.blobs.size > 0) this.#mailboxes.set(blob.mailbox, held);
    else this.#mailboxes.delete(blob.mailbox);
  }
}
