/** Which blobs wait in which mailbox, oldest first, and how much of it each sender takes up. */
import { OwnerBook } from '@tarvesk/basics';
import type { HeldBlob } from './types.ts';

interface Mailbox {
  readonly msgIds: Set<string>;
  readonly senders: OwnerBook;
}

/** A mailbox exists while something waits in it. */
export class Mailboxes {
  readonly #mailboxes = new Map<string, Mailbox>();
  readonly #maxBytes: number;

  constructor(maxBytes: number) {
    this.#maxBytes = maxBytes;
  }

  get size(): number {
    return this.#mailboxes.size;
  }

  hasRoom = (mailbox: string, bytes: number): boolean =>
    (this.sendersIn(mailbox)?.bytes ?? 0) + bytes <= this.#maxBytes;
  idsIn = (mailbox: string): Iterable<string> => this.#mailboxes.get(mailbox)?.msgIds ?? [];
  sendersIn = (mailbox: string): OwnerBook | undefined => this.#mailboxes.get(mailbox)?.senders;

  /** `sign` is 1 for a blob that comes, and -1 for one that goes. */
  change(msgId: string, { mailbox, size, from }: HeldBlob, sign: 1 | -1): void {
    const held = this.#mailboxes.get(mailbox) ?? {
      msgIds: new Set(),
      senders: new OwnerBook({ bytes: this.#maxBytes }),
    };
    this.#mailboxes.set(mailbox, held);
    held.senders.change(from, size, sign);
    if (sign === 1) held.msgIds.add(msgId);
    else held.msgIds.delete(msgId);
    if (held.msgIds.size === 0) this.#mailboxes.delete(mailbox);
  }
}
