/** What a node knows of a sealed packet: where it waits and for how long, but not for whom. */
export interface BlobMeta {
  mailbox: string;
  /** The number of the day that the sender wrote on the packet. The mailbox is computed from it. */
  epoch: number;
  /** When the packet expires. Like `at`, in milliseconds since 1970. */
  expiry: number;
  size: number;
  /** When this node stored the blob. */
  at: number;
}

/** The recipient's signed confirmation that the packet has arrived. */
export interface AckRecord {
  pub: string;
  epoch: number;
  sig: string;
  mailbox: string;
  at: number;
}

export interface PutBlob extends Omit<BlobMeta, 'size' | 'at'> {
  msgId: string;
  blob: Uint8Array;
}

export interface Refused {
  ok: false;
  reason: string;
}

export type PutResult =
  Refused | { ok: true; stored: true } | { ok: true; dup: true } | { ok: true; stale: true };
export type AckResult = Refused | { ok: true; deleted: true } | { ok: true; already: true };

export interface HaveResult {
  acked: string[];
  present: string[];
  ackRecs: Record<string, Pick<AckRecord, 'pub' | 'sig'>>;
}

export const refused = (reason: string): Refused => ({ ok: false, reason });
