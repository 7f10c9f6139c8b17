/** Files that also live on the drive fleet: dropping their local copies, bringing them back, choosing the next. */
import { renameSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { AppError } from '@tarvesk/platform';
import type { Blobs } from './blobs.ts';
import { blobFile, hasFile, isLocalEntry, type StorageCore } from './core.ts';
import type { ColdDescriptor, MediaIndexEntry } from './media-index.ts';
import { createOldest } from './oldest.ts';
import { deleteFile, type Space } from './space.ts';

interface SaveOption {
  /** False when the caller saves the index itself after several changes. */
  save?: boolean;
}

interface DriveCandidates {
  daysOf?: (entry: MediaIndexEntry) => number;
  delayMsOf?: (entry: MediaIndexEntry) => number;
  limit?: number;
  cacheGraceMs?: number;
  now?: number;
  /** Files without drive days as well. */
  all?: boolean;
}

const DAY_MS = 24 * 3_600_000;

/** How long after its upload a file may stay here only. */
function driveDelayMs(entry: MediaIndexEntry, { delayMsOf, daysOf }: DriveCandidates): number {
  try {
    const delay = delayMsOf?.(entry);
    if (typeof delay === 'number' && delay > 0) return delay;
  } catch {
    // The rule by days holds.
  }
  const days = Math.trunc(Number(daysOf?.(entry))) || entry.rdd || 7;
  return Math.min(7, Math.max(1, days)) * DAY_MS;
}

export const coldOps = (core: StorageCore, space: Space, blobs: Blobs) => {
  const fetching = new Map<MediaIndexEntry, Promise<boolean>>();

  async function fetchBack(id: string, entry: MediaIndexEntry): Promise<boolean> {
    if (!entry.cold || typeof core.cold?.fetch !== 'function') {
      throw new AppError('файл на Tarvesk-Drive, а сборка не настроена');
    }
    const bytes = await core.cold.fetch(entry.cold);
    if (bytes?.length !== entry.bytes) throw new AppError('файл с Tarvesk-Drive собрался не целиком');

    // A cache that the drive tier drops again: written even when the storage stays over its limit.
    space._evictUntilFits(bytes.length);
    const path = space._pickPath();
    const file = blobs.newIncomingFile(path);
    try {
      const target = await open(file, 'wx', 0o600);
      try {
        await target.writeFile(bytes);
        await target.sync();
      } finally {
        await target.close();
      }
      // Deleted or replaced meanwhile: the fetched bytes belong to nothing.
      if (core.index.get(id) !== entry) return isLocal(id);
      renameSync(file, blobFile(id, { path }));
    } finally {
      deleteFile(file);
    }
    core.update(id, entry, { path, local: true, la: core.now() });
    core.media.commitLater();
    return true;
  }

  function isLocal(id: string): boolean {
    const entry = core.index.get(id);
    return entry !== undefined && isLocalEntry(entry);
  }

  return {
    isLocal,

    markCold(id: string, cold: ColdDescriptor, { save = true }: SaveOption = {}): void {
      const entry = core.index.get(id);
      if (!entry) return;
      core.update(id, entry, { cold });
      if (save) core.media.commitLater();
    },

    /** The index is saved first: a crash leaves a stray file, never an entry whose file is gone. */
    dropLocal(id: string, { save = true }: SaveOption = {}): boolean {
      const entry = core.index.get(id);
      if (!entry?.cold || !isLocalEntry(entry)) return false;
      core.update(id, entry, { local: false });
      if (save) core.media.commitLater();
      deleteFile(blobFile(id, entry));
      return true;
    },

    /** True when the file is on the local disk afterwards. */
    async ensureLocal(id: string): Promise<boolean> {
      const entry = core.index.get(id);
      if (!entry) return false;
      if (hasFile(id, entry)) return true;

      let running = fetching.get(entry);
      if (!running) {
        running = fetchBack(id, entry).finally(() => fetching.delete(entry));
        fetching.set(entry, running);
      }
      return running;
    },

    /** Files not read for a while, oldest access first. */
    coldCandidates({
      olderThanMs,
      minBytes = 0,
      limit = 50,
    }: {
      olderThanMs: number;
      minBytes?: number;
      limit?: number;
    }) {
      const before = core.now() - olderThanMs;
      const oldest = createOldest<{ id: string; la: number; bytes: number; cold: boolean }>(limit);
      for (const [id, entry] of core.index) {
        const la = entry.la ?? entry.at ?? 0;
        if (la >= before || entry.bytes < minBytes || !oldest.takes(la) || !isLocalEntry(entry)) continue;
        oldest.add(la, { id, la, bytes: entry.bytes, cold: Boolean(entry.cold) });
      }
      return oldest.items();
    },

    /** Files whose days on this server are over, oldest upload first. */
    groupDriveCandidates(options: DriveCandidates = {}) {
      const { limit = 200, cacheGraceMs = DAY_MS, now = core.now(), all = false } = options;
      const oldest = createOldest<{ id: string; at: number; bytes: number; cold: boolean }>(limit);
      for (const [id, entry] of core.index) {
        const { at, bytes, cold, rdd, la = 0 } = entry;
        if (!oldest.takes(at) || !(all || rdd) || (cold && la >= now - cacheGraceMs)) continue;
        // The delay comes last: it may have to look at the file's room.
        if (!isLocalEntry(entry) || at >= now - driveDelayMs(entry, options)) continue;
        oldest.add(at, { id, at, bytes, cold: Boolean(cold) });
      }
      return oldest.items();
    },

    coldStats() {
      const cold = [...core.index.values()].filter((entry) => entry.cold);
      return {
        coldBytes: cold.reduce((total, { bytes }) => total + bytes, 0),
        coldCount: cold.length,
        cachedCount: cold.filter(isLocalEntry).length,
      };
    },
  };
};
