/** The features of this folder. */
import type { Feature } from '../types/client.ts';
import { acknowledging } from './ack.ts';
import { catchUp } from './catch-up.ts';
import { committing } from './commit.ts';
import { emitting } from './emit.ts';
import { inbox } from './inbox.ts';
import { queueRecords } from './records.ts';
import { feedItems } from './rows.ts';
import { serviceSignals } from './service-signals.ts';
import { undecrypted } from './undecrypted.ts';

export const deliveryFeatures: readonly Feature[] = [
  acknowledging,
  catchUp,
  committing,
  emitting,
  feedItems,
  inbox,
  queueRecords,
  serviceSignals,
  undecrypted,
];
