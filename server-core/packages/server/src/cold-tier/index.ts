/**
 * Moves media files to the distributed drive, sealed, and brings a file back when somebody opens it. A local copy is
 * deleted only once storage nodes have confirmed every chunk and the index on disk says where the chunks are.
 */
import { every, type PeriodicJob, within } from '@tarvesk/basics';
import type { DriveNodes } from '../drive-directory/index.ts';
import type { Services } from '../services.ts';
import type { ColdDescriptor } from '../storage/index.ts';
import { Failures } from './failures.ts';
import { createOwnChunks } from './fleet.ts';
import { createMoves } from './move.ts';
import { createOwnDisks } from './own-disks.ts';
import { createPacks } from './packs.ts';
import { createReleases } from './releases.ts';
import { CHUNK, coldKeyFrom } from './seal.ts';
import { readChoices, type TierSettings } from './settings.ts';
import { newStats, newTally, stateOf } from './state.ts';
import { createSteps, type Tally } from './steps.ts';

export { assertStored, createOwnChunks, type OwnChunks, readChunk } from './fleet.ts';
export { CHUNK, coldKeyFrom, openChunk, PACK_SMALL, PACK_TARGET, sealChunk } from './seal.ts';
export { CACHE_HOURS, COLD_DAYS, GROUP_HOURS } from './settings.ts';

const TICK_MS = 300_000;
const ADMIN_EVERY_MS = 900_000;
const EXTRA_RUN_MS = 30_000;
const LAST_STEP_MS = 5000;

interface TierNeeds
  extends Pick<Services, 'rules' | 'storage' | 'store' | 'federation' | 'now' | 'isEnding' | 'log'> {
  edPriv: Uint8Array;
  getCfg: () => Partial<TierSettings> | undefined;
  nodes: DriveNodes;
  /** When those backups of the database were made that still exist. */
  backupTimes: () => readonly number[];
}

export type RunResult =
  | { running: true }
  | { moved: number; movedBytes: number; failed: number; pending: number; groupPending: number };

const mib = (bytes: number): string => (bytes / 1024 ** 2).toFixed(1);

export function createColdTier(needs: TierNeeds) {
  const { rules, storage, store, federation, edPriv, getCfg, nodes, backupTimes, now, log } = needs;
  const owner = `srv:${rules.domain}`;
  const key = coldKeyFrom(edPriv);
  const choices = () => readChoices(getCfg());
  const chunks = createOwnChunks(nodes, owner, (id) => releases.trying(id));
  const disks = createOwnDisks({ store, nodes, owner, configured: () => choices().drives, now });
  const releases = createReleases({
    store,
    nodes,
    owners: rules.domains.map((domain) => `srv:${domain}`),
    federation,
    confirmIndex: storage.confirmIndex,
    named(ids) {
      if (storage.count === 0) return undefined;
      const backups = store._meta('backup:drive') ?? '';
      return new Set([...ids].filter((id) => backups.includes(id) || storage.index.needsChunk(id)));
    },
    backupTimes,
    released: disks.pinRemove,
    now,
  });
  releases.clearUp();
  const parts = { storage, key, chunks, disks, releases, now };
  const packs = createPacks({ ...parts, store });
  const moves = createMoves({ ...parts, packs });
  const failures = new Failures(log);

  const steps = createSteps({
    ...parts,
    packs,
    store,
    moves,
    failures,
    choices,
    isStopped: needs.isEnding,
  });

  const stats = newStats();
  let running: Promise<unknown> | undefined;
  let unreadDueAt = Number.NEGATIVE_INFINITY;
  let job: PeriodicJob | undefined;
  let extra: NodeJS.Timeout | undefined;

  /** Whether the distributed drive can be used. Always true for an administrator with drives of his own. */
  const isThere = async () => choices().drives.length > 0 || (await nodes.isThere());

  async function runSteps(tally: Tally, force: boolean): Promise<void> {
    if ((await isThere()) === false) return;
    await steps.afterUpload(tally, force);
    stats.groupMoved += tally.moved;
    await steps.repack(tally);
    await steps.underPressure(tally);
    if (!force && Math.abs(now() - unreadDueAt) < ADMIN_EVERY_MS - 1000) return;
    unreadDueAt = now();
    await steps.unread(tally);
  }

  /**
   * Starts a run and counts what it does. `running` is cleared before the run's promise resolves: `cover` waits until
   * it is, and would otherwise never go on.
   */
  function counted(work: (tally: Tally) => Promise<void>): Promise<Tally> {
    const run = withCounts(work).finally(() => {
      running = undefined;
    });
    running = run;
    return run;
  }

  async function withCounts(work: (tally: Tally) => Promise<void>): Promise<Tally> {
    const [tally, began] = [newTally(), now()];
    failures.begin();
    try {
      await work(tally);
      await releases.flushDeletes().catch(() => 0);
      return tally;
    } finally {
      stats.lastRun = now();
      stats.lastDurationMs = now() - began;
      stats.lastMoved = tally.moved;
      stats.lastMovedBytes = tally.movedBytes;
      stats.movedTotal += tally.moved;
      stats.movedBytesTotal += tally.movedBytes;
      stats.packedFiles += tally.packedFiles;
      stats.repacked += tally.repacked;
      stats.cacheDropped += tally.cacheDropped;
      stats.groupPending = steps.groupPending();
      if (tally.moved > 0 || failures.isNews) {
        const seconds = Math.round(stats.lastDurationMs / 1000);
        log(
          `холодное хранилище: перенесено ${tally.moved} (${mib(tally.movedBytes)} МБ), ошибок ${failures.count}, за ${seconds} с`,
        );
      }
    }
  }

  /** Makes a run. Returns at once while another one is under way. */
  async function run({ force = false } = {}): Promise<RunResult> {
    if (running) return { running: true };
    const { moved, movedBytes } = await counted((tally) => runSteps(tally, force));
    return {
      moved,
      movedBytes,
      failed: failures.count,
      pending: steps.pending(),
      groupPending: stats.groupPending,
    };
  }

  return {
    ...chunks,
    ...disks,
    ...packs,
    ...moves,
    enqueueDelete: releases.enqueueDelete,
    flushDeletes: releases.flushDeletes,
    settled: releases.settled,
    owner,
    CHUNK,
    run,
    /** Makes an extra run soon, because the disk is filling up. */
    runSoon() {
      if (!job || extra) return;
      extra = setTimeout(() => {
        extra = undefined;
        void job?.run();
      }, EXTRA_RUN_MS).unref();
    },
    isThere,
    /** Copies files to the drive that are only on this disk. Returns how many files still have no copy there. */
    async cover(): Promise<number> {
      while (running) await running.catch(() => {});
      await counted(steps.cover);
      return storage.count - storage.coldCount;
    },
    /** Called when a file is deleted that has a copy on the drive. */
    removed(cold: ColdDescriptor, fileId: string) {
      if (cold.pack !== undefined) packs.packRelease(cold.pack, fileId);
      else releases.enqueueDelete(cold.chunks.map(({ id }) => id));
    },
    state: stateOf(
      needs,
      () => ({
        ...stats,
        running: running !== undefined,
        lastError: failures.lastError,
        errors: failures.total,
        deleteQueue: releases.length,
        packs: store.countPacks(),
        pending: steps.pending(),
      }),
      () => (job ? now() + TICK_MS : 0),
    ),
    start() {
      storage.keepReserve();
      job = every('холодное хранилище', TICK_MS, () => run(), { log });
    },
    /** Begins no further run. One that is under way ends at its next file. */
    stop() {
      job?.stop();
      job = undefined;
      clearTimeout(extra);
      extra = undefined;
    },
    /** Waits a few seconds for a run that is under way. */
    async close() {
      await within(LAST_STEP_MS, running ?? Promise.resolve()).catch(() => {
        // The server is stopping. That cuts off the run's requests, so the run fails.
      });
    },
  };
}

export type ColdTier = ReturnType<typeof createColdTier>;
