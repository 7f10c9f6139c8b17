/** Which blobs wait in which mailbox, oldest first, and how much of it each sender takes up. */
import { OwnerBook } from '@tarvesk/basics';

interface Mailbox {
  readonly msgIds: Set<string>;
  readonly senders: OwnerBook;
  bytes: number;
}

export interface MailboxItem {
  mailbox: string;
  size: number;
  from?: string | undefined;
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
    (this.#mailboxes.get(mailbox)?.bytes ?? 0) + bytes <= this.#maxBytes;
  idsIn = (mailbox: string): Iterable<string> => this.#mailboxes.get(mailbox)?.msgIds ?? [];
  sendersIn = (mailbox: string): OwnerBook | undefined => this.#mailboxes.get(mailbox)?.senders;

  add(msgId: string, { mailbox, size, from }: MailboxItem): void {
    const held = this.#mailboxes.get(mailbox) ?? this.#newMailbox();
    held.msgIds.add(msgId);
    held.senders.change(from, { bytes: size, entries: 1 });
    held.bytes += size;
    this.#mailboxes.set(mailbox, held);
  }

  remove(msgId: string, { mailbox, size, from }: MailboxItem): void {
    const held = this.#mailboxes.get(mailbox);
    if (!held?.msgIds.delete(msgId)) return;
    held.senders.change(from, { bytes: -size, entries: -1 });
    held.bytes -= size;
    if (held.msgIds.size === 0) this.#mailboxes.delete(mailbox);
  }

  #newMailbox(): Mailbox {
    const most = { bytes: this.#maxBytes, entries: Number.POSITIVE_INFINITY };
    return { msgIds: new Set(), senders: new OwnerBook(most), bytes: 0 };
  }
}
