/** The background work of epoch keys, from the first connection on. */

import type { Connection } from '../realtime/connection.ts';
import type { Client } from '../types/client.ts';
import type { EpochKeys } from './types.ts';

const PASS_MS = 600_000;

export function start(c: Client): Pick<EpochKeys, 'start'> {
  let isStarted = false;
  let restored: Promise<unknown> = Promise.resolve();

  async function renewKeys(): Promise<void> {
    await c.epoch.ensure();
    c.epoch.retryParked();
    c.epoch.requestMissing();
  }

  async function pass(): Promise<void> {
    if (!c.epoch.isBackupKnown) await c.epoch.restoreBackup();
    await renewKeys();
  }

  const startPasses = ({ repeat }: Connection) => repeat(PASS_MS, pass);

  return {
    async start() {
      c.link.connection.own(startPasses);
      if (isStarted) {
        await restored;
        c.epoch.retryParked();
        return;
      }
      isStarted = true;
      restored = c.epoch.restoreBackup();
      await restored;
      await renewKeys();
    },
  };
}
