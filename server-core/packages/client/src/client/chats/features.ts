/** The features of this folder. */
import { archive } from './archive.ts';
import { autoDelete } from './auto-delete.ts';
import { backgrounds } from './backgrounds.ts';
import { deliveryReports } from './delivery-progress.ts';
import { history } from './history.ts';
import { linkCards } from './link-cards.ts';
import { scheduledTexts } from './scheduled.ts';
import { timeLocks } from './time-lock.ts';

export const chatsFeatures = [
  archive,
  autoDelete,
  backgrounds,
  deliveryReports,
  history,
  linkCards,
  scheduledTexts,
  timeLocks,
] as const;
