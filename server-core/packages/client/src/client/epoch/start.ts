/** The background work of epoch keys, from the first connection on. */
import { repeat } from '../../util/timers.ts';
import type { Client } from '../types/client.ts';
import type { EpochMembers } from './types.ts';

const PASS_MS = 600_000;

type Needs = Pick<
  Client,
  '_ekBackupKnown' | '_ekEnsure' | '_ekRequestPendingAll' | '_ekRestoreBackup' | '_ekRetryPending' | '_ekT'
>;

export function start(c: Needs): Pick<EpochMembers, '_ekStart'> {
  let isStarted = false;
  let restored: Promise<unknown> = Promise.resolve();

  async function renewKeys(): Promise<void> {
    await c._ekEnsure();
    c._ekRetryPending();
    c._ekRequestPendingAll();
  }

  async function pass(): Promise<void> {
    if (!c._ekBackupKnown) await c._ekRestoreBackup();
    await renewKeys();
  }

  return {
    async _ekStart() {
      // A disconnect has stopped it.
      c._ekT?.stop();
      c._ekT = repeat(PASS_MS, pass);
      if (isStarted) {
        await restored;
        c._ekRetryPending();
        return;
      }
      isStarted = true;
      restored = c._ekRestoreBackup();
      await restored;
      await renewKeys();
    },
  };
}
