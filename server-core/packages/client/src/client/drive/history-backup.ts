/** The history that a new device gets back with the recovery phrase. */
import type { Client } from '../types/client.ts';
import { askPointer, savePointer } from './pointers.ts';
import type { DriveMembers } from './types.ts';

export function historyBackup(c: Client) {
  let replaced: readonly string[] = [];
  return {
    async driveBackupHistory(history) {
      const pointer = await c.drive.store('history', history);
      await savePointer(c, pointer);
      // The next clean-up frees the backup before this one, also when it was made today.
      c.drive.fresh.forget(replaced);
      replaced = pointer.chunkIds ?? [];
      return pointer;
    },

    async driveRestoreHistory() {
      const pointer = await askPointer(c);
      return pointer && (await c.drive.open('history', pointer)).value;
    },
  } satisfies Partial<DriveMembers>;
}
