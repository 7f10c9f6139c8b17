/** Reads the stored rows of a reply; what is no row of ours is left out. */
import { isRecord, list, numberOr } from '../util/read.ts';
import type { FeedRow, ReceivedEnvelope } from './types/envelope.ts';

const isEnvelope = (value: unknown): value is ReceivedEnvelope =>
  isRecord(value) && typeof value.from === 'string';

export const feedRows = (messages: unknown): FeedRow[] =>
  list(messages).flatMap((row) =>
    isRecord(row) && isEnvelope(row.envelope)
      ? [{ envelope: row.envelope, seq: numberOr(row.seq, 0), at: numberOr(row.at, null) }]
      : [],
  );
