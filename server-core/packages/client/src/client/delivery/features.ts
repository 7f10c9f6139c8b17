/** The features of this folder. */
import { acknowledging } from './ack.ts';
import { catchUp } from './catch-up.ts';
import { committing } from './commit.ts';
import { deletedMessages } from './deleted.ts';
import { emitting } from './emit.ts';
import { inbox } from './inbox.ts';
import { readingPosition } from './reading-position.ts';
import { queueRecords } from './records.ts';
import { feedItems } from './rows.ts';
import { serviceSignals } from './service-signals.ts';
import { undecrypted } from './undecrypted.ts';

export const deliveryFeatures = [
  acknowledging,
  catchUp,
  committing,
  deletedMessages,
  emitting,
  feedItems,
  inbox,
  queueRecords,
  readingPosition,
  serviceSignals,
  undecrypted,
] as const;
