/** The features of this folder. */
import { area } from '../area.ts';
import { sharedChanges } from './changes.ts';
import { receiptCopies } from './receipt-copies.ts';
import { selfChannel } from './self-channel.ts';
import { selfObjects } from './self-objects.ts';
import { ownSettings } from './settings.ts';
import { selfSignals } from './signals.ts';
import { storedSettings } from './stored-settings.ts';

export const syncFeatures = [
  area('sync', {
    open: [selfSignals, storedSettings],
    inner: [sharedChanges, receiptCopies, selfChannel, selfObjects],
  }),
  ownSettings,
] as const;
