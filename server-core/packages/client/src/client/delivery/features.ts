/** The features of this folder. */
import type { Client } from '../types/client.ts';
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
import type { Delivery } from './types.ts';
import { undecrypted } from './undecrypted.ts';

function delivery(c: Client) {
  const commit = committing(c);
  const reading = inbox(c);
  const progress = readingPosition(c);
  const delivery: Delivery = {
    ...commit.delivery,
    ...reading.delivery,
    ...progress.delivery,
    ...acknowledging(c),
    ...catchUp(c),
    ...deletedMessages(c),
    ...emitting(c),
    ...queueRecords(c),
    ...feedItems(c),
    ...serviceSignals(c),
    ...undecrypted(c),
  };
  return { ...commit, ...reading, ...progress, delivery };
}

export const deliveryFeatures = [delivery] as const;
