/** Files that also live on the drive fleet: letting their local copies go, and choosing the next ones. */
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { DAY_MS } from '@tarvesk/basics';
import { createReserve } from '@tarvesk/platform';
import { blobFile, incomingFolder, isLocalEntry, readAt, type StorageCore } from './core.ts';
import type { ColdDescriptor, MediaIndexEntry } from './media-index.ts';
import { createOldest } from './oldest.ts';
import { deleteFile } from './space.ts';

const FILES_A_TURN = 500;
const RESERVE_BYTES = 1024 ** 2;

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
  /** A file may leave the disk only after the index there has said where it is now, and even that one line needs room. */
  const reserve = createReserve(join(incomingFolder(dirname(core.media.file)), 'reserve'), RESERVE_BYTES);

  function commit(): void {
    try {
      core.media.commit();
    } catch (error) {
      if (!reserve.freeReserve()) throw error;
      core.media.commit();
    }
  }

  function isUnread(entry: MediaIndexEntry, { olderThanMs, minBytes = 0 }: ColdCandidates): boolean {
    return readAt(entry) < core.now() - olderThanMs && entry.bytes >= minBytes && isLocalEntry(entry);
  }

  function isDue(entry: MediaIndexEntry, options: DriveCandidates): boolean {
    const { delayMs, cacheGraceMs = DAY_MS, all = false } = options;
    const { at, cold, rdd, la = 0 } = entry;
    const now = core.now();
    if (!isLocalEntry(entry) || !(all || rdd) || (cold && la >= now - cacheGraceMs)) return false;
    return at < now - delayMs;
  }

  return {
    keepReserve: reserve.keepReserve,

    /** The index is saved first: a crash leaves a stray file, never an entry whose file is gone. */
    dropLocal(id: string): boolean {
      const entry = core.index.get(id);
      if (!entry?.cold || !isLocalEntry(entry)) return false;
      const { alone: _, ...cold } = entry.cold;
      core.update(id, entry, { local: false, cold: cold as ColdDescriptor });
      core.media.commitLater();
      deleteFile(blobFile(id, entry));
      return true;
    },

    /**
     * Writes down where files are now, all of them or none, and only then deletes local copies. Gives those that were still
     * the same files. After a failure the old state holds, but the disk may know either: see `confirmIndex`.
     */
    settleCold(moves: readonly ColdMove[]): ColdMove[] {
      const settled = moves.filter(({ id, entry }) => core.index.get(id) === entry);
      const before = settled.map(({ entry }) => ({ cold: entry.cold, local: entry.local, la: entry.la }));
      for (const { id, entry, cold, leaves } of settled) {
        const isNowCached = cold && !entry.cold && !leaves;
        core.update(id, entry, {
          cold,
          ...(leaves && { local: false }),
          ...(isNowCached && { la: core.now() }),
        });
      }
      try {
        commit();
      } catch (error) {
        for (const [index, { id, entry }] of settled.entries()) core.update(id, entry, before[index] ?? {});
        throw error;
      }
      for (const { id, entry, leaves } of settled) if (leaves) deleteFile(blobFile(id, entry));
      reserve.keepReserve();
      return settled;
    },

    /** Makes sure that the index on disk is the one in memory, or fails. */
    confirmIndex: (): void => core.media.commit(),

    /** Files not read for a while, oldest access first. */
    coldCandidates(options: ColdCandidates) {
      const oldest = createOldest<{ id: string; la: number; bytes: number; cold: boolean }>(
        options.limit ?? 50,
      );
      for (const [id, entry] of core.index) {
        const la = readAt(entry);
        if (!oldest.takes(la) || !isUnread(entry, options)) continue;
        oldest.add(la, { id, la, bytes: entry.bytes, cold: Boolean(entry.cold) });
      }
      return oldest.items();
    },

    /** Files whose time on this server alone is over, oldest upload first. */
    groupDriveCandidates(options: DriveCandidates) {
      const oldest = createOldest<{ id: string; at: number; bytes: number; cold: boolean }>(
        options.limit ?? 200,
      );
      for (const [id, entry] of core.index) {
        const { at, bytes, cold } = entry;
        if (!oldest.takes(at) || !isDue(entry, options)) continue;
        oldest.add(at, { id, at, bytes, cold: Boolean(cold) });
      }
      return oldest.items();
    },

    countColdCandidates(options: ColdCandidates): number {
      let count = 0;
      for (const entry of core.index.values()) if (isUnread(entry, options)) count++;
      return count;
    },
    /** In steps: there may be very many files. */
    async countDriveCandidates(options: DriveCandidates): Promise<number> {
      let [count, looked] = [0, 0];
      for (const entry of core.index.values()) {
        if (++looked % FILES_A_TURN === 0) await nextTurn();
        if (isDue(entry, options)) count++;
      }
      return count;
    },

    coldStats() {
      let [coldBytes, coldCount] = [0, 0];
      for (const { cold, bytes } of core.index.values()) {
        if (!cold) continue;
        coldBytes += bytes;
        coldCount++;
      }
      return { coldBytes, coldCount, cachedCount: core.cachedCopies };
    },
  };
};
