/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { sharedChanges } from './changes.ts';
import { receiptCopies } from './receipt-copies.ts';
import { selfChannel } from './self-channel.ts';
import { selfObjects } from './self-objects.ts';
import { ownSettings } from './settings.ts';
import { selfSignals } from './signals.ts';
import { storedSettings } from './stored-settings.ts';
import type { OwnDeviceSync } from './types.ts';

function sync(c: Client) {
  const signals = selfSignals(c);
  const settings = storedSettings(c);
  const sync: OwnDeviceSync = {
    ...signals.sync,
    ...settings.sync,
    ...sharedChanges(c),
    ...receiptCopies(c),
    ...selfChannel(c),
    ...selfObjects(c),
  };
  return { ...signals, ...settings, sync };
}

export const syncFeatures = [sync, ownSettings] as const;
