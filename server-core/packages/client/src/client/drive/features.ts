/** The features of this folder. */
import { area } from '../area.ts';
import { driveChecks } from './checks.ts';
import { driveCleanup } from './cleanup.ts';
import { favourites } from './favourites/sync.ts';
import { historyBackup } from './history-backup.ts';
import { keepSet } from './keep-set.ts';
import { personalDrive } from './personal-drive.ts';
import { chunkRelease } from './release.ts';
import { driveTransfer } from './transfer.ts';

export const driveFeatures = [
  area('drive', { open: [driveTransfer, personalDrive] }),
  historyBackup,
  favourites,
  chunkRelease,
  driveChecks,
  keepSet,
  driveCleanup,
] as const;
