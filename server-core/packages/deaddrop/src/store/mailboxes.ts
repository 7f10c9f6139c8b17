/** Which blobs wait in which mailbox, oldest first. A mailbox exists while something waits in it. */

interface Mailbox {
  readonly msgIds: Set<string>;
  bytes: number;
}

export class Mailboxes {
  readonly #mailboxes = new Map<string, Mailbox>();

  get size(): number {
    return this.#mailboxes.size;
  }

  bytesIn = (mailbox: string): number => this.#mailboxes.get(mailbox)?.bytes ?? 0;
  idsIn = (mailbox: string): Iterable<string> => this.#mailboxes.get(mailbox)?.msgIds ?? [];

  add(msgId: string, { mailbox, size }: { mailbox: string; size: number }): void {
    const held = this.#mailboxes.get(mailbox) ?? { msgIds: new Set(), bytes: 0 };
    held.msgIds.add(msgId);
    held.bytes += size;
    this.#mailboxes.set(mailbox, held);
  }

  remove(msgId: string, { mailbox, size }: { mailbox: string; size: number }): void {
    const held = this.#mailboxes.get(mailbox);
    if (!held?.msgIds.delete(msgId)) return;
    held.bytes -= size;
    if (held.msgIds.size === 0) this.#mailboxes.delete(mailbox);
  }
}
