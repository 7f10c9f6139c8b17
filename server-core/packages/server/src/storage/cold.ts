/** Which files move to the distributed drive next, and which of those that are there lose their copy here. */
import { DAY_MS } from '@tarvesk/basics';
import { blobFile, isLocalEntry, type StorageCore } from './core.ts';
import type { ColdDescriptor, MediaIndexEntry } from './media-index.ts';
import { deleteFile } from './space.ts';

interface DriveCandidates {
  /** How long after its upload a file may be on this homeserver alone. */
  delayMs: number;
  limit?: number;
  cacheGraceMs?: number;
  /** Includes files that have no drive days. */
  all?: boolean;
}

interface ColdCandidates {
  olderThanMs: number;
  minBytes?: number;
  limit?: number;
}

/** The result of moving a file to the distributed drive. */
export interface ColdMove {
  id: string;
  /** The file's entry when the move began. The file may have been replaced since. */
  entry: MediaIndexEntry;
  /** Where the file is on the drive now. Undefined when the drive has lost it. */
  cold: ColdDescriptor | undefined;
  /** Whether the copy here is deleted. */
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
    /**
     * Deletes the copy here of a file on the drive. The index is changed first, and after a crash in between, `hasFile`
     * looks at the disk.
     */
    dropLocal(id: string): boolean {
      const entry = core.index.get(id);
      if (!entry?.cold || !isLocalEntry(entry)) return false;
      const { alone: _, ...cold } = entry.cold;
      core.clear(() => core.update(id, { local: false, cold: cold as ColdDescriptor }), { isSafe: false });
      deleteFile(blobFile(id, entry));
      return true;
    },

    /**
     * Notes where files are now, all or none, and then deletes the copies here that may go. Gives the files that were
     * not replaced meanwhile. After a failure the disk may hold the old or the new state, until `confirmIndex`.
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

    /** Has the disk write the state of the index that counts. Fails when the disk refuses. */
    confirmIndex: (): void => core.clear(core.index.confirm),

    /** The files that were not read for a while, those read longest ago first. */
    coldCandidates: (options: ColdCandidates) =>
      core.index.chosen('unread', unread(options), options.limit ?? 50),

    /** The files that must move to the drive by now, oldest upload first. */
    groupDriveCandidates: (options: DriveCandidates) =>
      core.index.chosen('due', due(options), options.limit ?? 200),

    countColdCandidates: (options: ColdCandidates): number =>
      core.index.countChosen('unread', unread(options)),
    countDriveCandidates: (options: DriveCandidates): number => core.index.countChosen('due', due(options)),
  };
};
