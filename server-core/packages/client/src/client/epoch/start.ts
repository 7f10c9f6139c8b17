/** The background work of epoch keys. */
import type { Client } from '../types/client.ts';
import type { EpochKeys } from './types.ts';

export const start = (c: Client): Pick<EpochKeys, 'start'> => ({
  async start() {
    if (!c.epoch.isBackupKnown) await c.epoch.restoreBackup();
    await c.epoch.ensure();
    c.epoch.retryParked();
    c.epoch.requestMissing();
    return c.ek.pending.length + Number(!c.epoch.isBackupKnown);
  },
});
