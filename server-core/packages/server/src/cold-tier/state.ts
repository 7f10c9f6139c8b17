/** The figures on moved files that administrators see. */
import type { StorageManager } from '../storage/index.ts';
import { CACHE_HOURS, GROUP_HOURS, readChoices, type TierSettings } from './settings.ts';
import type { Tally } from './steps.ts';

export const newStats = () => ({
  lastRun: 0,
  lastMoved: 0,
  lastMovedBytes: 0,
  lastDurationMs: 0,
  movedTotal: 0,
  movedBytesTotal: 0,
  groupMoved: 0,
  groupPending: 0,
  packedFiles: 0,
  repacked: 0,
  cacheDropped: 0,
});

export const newTally = (): Tally => ({
  moved: 0,
  movedBytes: 0,
  packedFiles: 0,
  repacked: 0,
  cacheDropped: 0,
});

export function stateOf<Stats extends object>(
  { storage, getCfg }: { storage: StorageManager; getCfg: () => Partial<TierSettings> | undefined },
  stats: () => Stats,
  nextRun: () => number,
) {
  return () => {
    const { days, minBytes, drives, groupHours, cacheHours } = readChoices(getCfg());
    const { usedBytes, count, coldBytes, coldCount, cachedCount } = storage.stats();
    return {
      days,
      minKb: Math.round(minBytes / 1024),
      drives: drives.length,
      groupHours,
      cacheHours,
      groupHoursOpts: GROUP_HOURS,
      cacheHoursOpts: CACHE_HOURS,
      hotBytes: usedBytes,
      hotCount: count - coldCount + cachedCount,
      coldBytes,
      coldCount,
      cachedCount,
      ...stats(),
      nextRun: nextRun(),
    };
  };
}
