/** Files that also live on the drive fleet: letting their local copies go, and choosing the next ones. */
import { DAY_MS } from '@tarvesk/basics';
import { blobFile, isLocalEntry, type StorageCore } from './core.ts';
import type { ColdDescriptor, MediaIndexEntry } from './media-index.ts';
import { deleteFile } from './space.ts';

interface DriveCandidates {
  /** How long after its upload a file may stay here only. */
  delayMs: number;
  limit?: number;
  cacheGraceMs?: number;
  /** Files without drive days as well. */
  all?: boolean;
}

interface ColdCandidates {
  olderThanMs: number;
  minBytes?: number;
  limit?: number;
}

/** What became of a file on the drive fleet. */
export interface ColdMove {
  id: string;
  /** As it was when the work on it began: the file may have been replaced since. */
  entry: MediaIndexEntry;
  /** Where it is now; none when the fleet has lost it. */
  cold: ColdDescriptor | undefined;
  /** The local copy goes. */
  leaves: boolean;
}

export const coldOps = (core: StorageCore) => {
  const unread = ({ olderThanMs, minBytes = 0 }: ColdCandidates) => [core.now() - olderThanMs, minBytes];
  const due = ({ delayMs, cacheGraceMs = DAY_MS, all = false }: DriveCandidates) => [
    core.now() - delayMs,
    core.now() - cacheGraceMs,
    Number(all),
  ];

  return {
    /** A crash leaves a copy that counts as dropped, or one that is there: see `hasFile`. */
    dropLocal(id: string): boolean {
      const entry = core.index.get(id);
      if (!entry?.cold || !isLocalEntry(entry)) return false;
      const { alone: _, ...cold } = entry.cold;
      core.clear(() => core.update(id, { local: false, cold: cold as ColdDescriptor }), { isSafe: false });
      deleteFile(blobFile(id, entry));
      return true;
    },

    /**
     * Writes down where files are now, all of them or none, and only then deletes local copies. Gives those that were still
     * the same files. After a failure the old state holds, but the disk may know either: see `confirmIndex`.
     */
    settleCold(moves: readonly ColdMove[]): ColdMove[] {
      const settled = moves.filter(({ id, entry }) => core.isStill(id, entry));
      core.clear(() => {
        for (const { id, cold, leaves } of settled) {
          const isNowCached = cold && !core.index.get(id)?.cold && !leaves;
          core.update(id, {
            cold,
            ...(leaves && { local: false }),
            ...(isNowCached && { la: core.now() }),
          });
        }
      });
      for (const { id, entry, leaves } of settled) {
        if (leaves) deleteFile(blobFile(id, core.index.get(id) ?? entry));
      }
      core.keepReserve();
      return settled;
    },

    /** Makes sure that the disk knows no other index than the one that is read here, or fails. */
    confirmIndex: (): void => core.clear(core.index.confirm),

    /** Files not read for a while, oldest access first. */
    coldCandidates: (options: ColdCandidates) =>
      core.index.chosen('unread', unread(options), options.limit ?? 50),

    /** Files whose time on this server alone is over, oldest upload first. */
    groupDriveCandidates: (options: DriveCandidates) =>
      core.index.chosen('due', due(options), options.limit ?? 200),

    countColdCandidates: (options: ColdCandidates): number =>
      core.index.countChosen('unread', unread(options)),
    countDriveCandidates: (options: DriveCandidates): number => core.index.countChosen('due', due(options)),
  };
};
