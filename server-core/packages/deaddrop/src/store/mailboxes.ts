/** Knows which packets wait in each mailbox, also those that are still being written. */
import type { BlobMeta } from './types.ts';

interface Mailbox {
  readonly msgIds: ReadonlySet<string>;
  readonly bytes: number;
}

const EMPTY: Mailbox = { msgIds: new Set(), bytes: 0 };

/** A mailbox exists while a packet waits in it. */
export class Mailboxes {
  readonly #mailboxes = new Map<string, { msgIds: Set<string>; bytes: number }>();
  /** How many packets all mailboxes hold together, and their bytes. */
  count = 0;
  bytes = 0;

  get size(): number {
    return this.#mailboxes.size;
  }

  in = (mailbox: string): Mailbox => this.#mailboxes.get(mailbox) ?? EMPTY;

  add(msgId: string, { mailbox, size }: BlobMeta): void {
    const held = this.#mailboxes.get(mailbox) ?? { msgIds: new Set(), bytes: 0 };
    this.#mailboxes.set(mailbox, held);
    held.msgIds.add(msgId);
    held.bytes += size;
    this.count++;
    this.bytes += size;
  }

  remove(msgId: string, { mailbox, size }: BlobMeta): void {
    const held = this.#mailboxes.get(mailbox);
    if (!held?.msgIds.delete(msgId)) return;
    held.bytes -= size;
    this.count--;
    this.bytes -= size;
    if (held.msgIds.size === 0) this.#mailboxes.delete(mailbox);
  }
}
