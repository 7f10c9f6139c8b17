/** Reads the stored rows of a reply; what is no row of ours is left out. */
import { isFields, listOf, numberOr } from '@tarvesk/wire';
import type { FeedRow, ReceivedEnvelope } from './types/envelope.ts';

const isEnvelope = (value: unknown): value is ReceivedEnvelope =>
  isFields(value) && typeof value.from === 'string';

export const feedRows = (messages: unknown): FeedRow[] =>
  listOf(messages).flatMap((row) =>
    isFields(row) && isEnvelope(row.envelope)
      ? [{ envelope: row.envelope, seq: numberOr(row.seq, 0), at: numberOr(row.at, null) }]
      : [],
  );
