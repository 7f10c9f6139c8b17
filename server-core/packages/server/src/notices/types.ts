/** `gone`: nobody here holds the message. `affected`: how many users are told. */
export type DeleteOutcome =
  { ok: true; gone: true } | { ok: true; affected: number } | { ok: false; code: 403 };

export interface PurgeOutcome {
  /** History rows deleted. */
  removed: number;
  msgIds: string[];
  /** Media blobs deleted. */
  media: number;
  /** Everything of the chat up to this history position is gone. */
  seq: number;
  at: number;
}
