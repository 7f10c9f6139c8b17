/** The features of this folder. */
import { area } from '../area.ts';
import { catchUp } from './catch-up.ts';
import { deletedMessages } from './deleted.ts';
import { emitting } from './emit.ts';
import { inbox } from './inbox/inbox.ts';
import { queueRecords } from './records.ts';
import { feedItems } from './rows.ts';
import { serviceSignals } from './service-signals.ts';
import { acknowledging } from './storing/ack.ts';
import { committing } from './storing/commit.ts';
import { readingPosition } from './storing/reading-position.ts';
import { undecrypted } from './undecrypted.ts';

export const deliveryFeatures = [
  area('delivery', {
    open: [committing, inbox, readingPosition],
    inner: [
      acknowledging,
      catchUp,
      deletedMessages,
      emitting,
      queueRecords,
      feedItems,
      serviceSignals,
      undecrypted,
    ],
  }),
] as const;
