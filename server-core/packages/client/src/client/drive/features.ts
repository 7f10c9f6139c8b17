/** The features of this folder. */
import type { Client } from '../types/client.ts';
import { driveChecks } from './checks.ts';
import { driveCleanup } from './cleanup.ts';
import { favourites } from './favourites/sync.ts';
import { FreshChunks } from './fresh-chunks.ts';
import { historyBackup } from './history-backup.ts';
import { keepSet } from './keep-set.ts';
import { personalDrive } from './personal-drive.ts';
import { chunkRelease } from './release.ts';
import { driveTransfer } from './transfer.ts';
import type { Drive, DriveMembers } from './types.ts';

function drive(c: Client): DriveMembers & { drive: Drive } {
  const fresh = new FreshChunks();
  const { members, drive } = driveTransfer(c, fresh);
  const { reach } = drive;
  const personal = personalDrive(c, reach);
  return {
    ...members,
    ...historyBackup(c, fresh),
    ...favourites(c, reach),
    ...chunkRelease(c, fresh),
    ...driveChecks(c, reach),
    ...keepSet(c),
    ...personal.members,
    ...driveCleanup(c, personal.sendPinList),
    drive,
  };
}

export const driveFeatures = [drive] as const;
