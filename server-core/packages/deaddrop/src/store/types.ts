/** A node knows where a sealed packet waits and for how long, but not for whom. */
export interface BlobMeta {
  mailbox: string;
  /** The sender's day number, from which the mailbox was made. */
  epoch: number;
  /** Milliseconds since 1970, like `at`. */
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
