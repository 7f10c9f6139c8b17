/** The features of this folder. */
import { receiptCopies } from './receipt-copies.ts';
import { selfChannel } from './self-channel.ts';
import { selfObjects } from './self-objects.ts';
import { ownSettings } from './settings.ts';
import { selfSignals } from './signals.ts';
import { storedSettings } from './stored-settings.ts';

export const syncFeatures = [
  receiptCopies,
  selfChannel,
  selfObjects,
  ownSettings,
  selfSignals,
  storedSettings,
] as const;
