/** Keeps every chunk of the distributed drive at its number of copies. Chunks with the fewest copies come first. */
import { errorMessage, joinedAfresh } from '@tarvesk/basics';
import { runPaced } from '@tarvesk/platform';
import type { ChunkAccess } from '../chunks/chunk-access.ts';
import { HEAL_BATCH } from '../constants.ts';
import type { HubState } from '../state.ts';
import { type HealJob, healChunk } from './job.ts';
import { HealLimits } from './limits.ts';
import { type FleetView, isBack, isSettled, isWaitedFor, liveCopies, planChunk } from './plan.ts';
import { runPool } from './pool.ts';
import { HealStats } from './stats.ts';

/** How many chunks are looked at, or planned, before requests are served again. */
const LOOKS_A_STEP = 500;
const PLANS_A_STEP = 5;
/** How many chunks are healed at a time while clients upload or read chunks here. */
const BESIDE_TRAFFIC = 3;

export type Healer = ReturnType<typeof createHealer>;

export function createHealer(hub: HubState, access: ChunkAccess) {
  const stats = new HealStats();
  const limits = new HealLimits(hub.settings);
  /** Chunks that are being copied. */
  const copying = new Set<string>();
  /** Chunks of which no copy could be made. They come last, so that they don't hold up the others. */
  const hopeless = new Set<string>();
  let next: NodeJS.Timeout | undefined;
  let isStopped = false;

  /** Goes through all chunks once, and again as long as there is something to do. */
  const heal = joinedAfresh(async (): Promise<void> => {
    clearTimeout(next);
    try {
      const isMoreLeft = !isStopped && (await pass());
      if (isMoreLeft && !isStopped) next = setTimeout(heal, hub.timing.HEAL_FAST_MS).unref();
    } catch (error) {
      hub.log(`[drive] heal: ${errorMessage(error)}`);
    }
  });

  /** Ends the healing. Resolves when copies that are being sent have arrived or failed. */
  function stop(): Promise<void> {
    isStopped = true;
    return heal();
  }

  /** Heals the chunks that need it. True when another pass should follow, because some are left or a copy was made. */
  async function pass(): Promise<boolean> {
    const { catalog } = hub;
    if (catalog.size === 0) return false;
    const began = performance.now();
    const found = await endangered();
    const looked = performance.now();
    const before = stats.done;
    let at = 0;
    // The search takes long when there are very many chunks. Then healing gets at least as much time as the search
    // took.
    while (at < found.length && !isStopped) {
      await healBatch(found.slice(at, at + HEAL_BATCH));
      at += HEAL_BATCH;
      if (performance.now() - looked >= looked - began) break;
    }
    stats.trim();
    const isFreshLeft = found.slice(at).some((chunkId) => !hopeless.has(chunkId));
    if (!isFreshLeft) hopeless.clear();
    return isFreshLeft || stats.done > before;
  }

  function lookAround(): FleetView {
    const { fleet, economy, clock, timing } = hub;
    const now = Date.now();
    const drives = fleet.entries(now);
    for (const { id } of drives) clock.see(id, now);
    const byId = new Map(drives.map((drive) => [drive.id, drive]));
    return { drives, byId, rf: economy.rf, now, inGrace: clock.inGrace, forgetMs: timing.GONE_FORGET_MS };
  }

  /** The chunks that need something, those with the fewest live copies first. */
  async function endangered(): Promise<string[]> {
    const { catalog, backstop } = hub;
    const view = lookAround();
    const byCopies: string[][] = [];
    const failed: string[] = [];
    function* looks(): Generator<number> {
      let count = 0;
      for (const [chunkId, record] of catalog) {
        if (++count % LOOKS_A_STEP === 0) yield LOOKS_A_STEP;
        if (isSettled(record, view)) continue;
        const live = liveCopies(record, view);
        if (live < view.rf && !record.gone && isWaitedFor(record, view)) continue;
        // Every drive has a copy already. The chunk waits for more drives.
        if (live < view.rf && live === view.byId.size) continue;
        // There is no copy to read from until a drive comes back.
        if (live === 0 && !backstop?.has(chunkId) && !isBack(record, view)) continue;
        if (hopeless.has(chunkId)) {
          failed.push(chunkId);
          continue;
        }
        const group = byCopies[live] ?? [];
        byCopies[live] = group;
        group.push(chunkId);
      }
    }
    await runPaced(looks(), undefined, () => isStopped);
    return [...byCopies.flat(), ...failed];
  }

  /** Heals some chunks. Their plans are made now, since drives may have come or left since the search. */
  async function healBatch(chunkIds: readonly string[]): Promise<void> {
    const { catalog, settings, traffic } = hub;
    const view = lookAround();
    const jobs: HealJob[] = [];
    function* plans(): Generator<number> {
      for (const [at, chunkId] of chunkIds.entries()) {
        const record = catalog.get(chunkId);
        if (record) jobs.push({ chunkId, plan: planChunk(chunkId, record, view) });
        if (at % PLANS_A_STEP === 0) yield PLANS_A_STEP;
      }
    }
    await runPaced(plans(), undefined, () => isStopped);
    await runPool(jobs, {
      // While clients wait for an answer, fewer chunks are healed at a time.
      parallel: () => (traffic.waiting > 0 ? Math.min(BESIDE_TRAFFIC, settings.HEAL_PAR) : settings.HEAL_PAR),
      perDrive: settings.HEAL_PER_DRIVE,
      // Drives from which a copy is read count as busy, too. Many transfers at once over a volunteer's home line would
      // all time out.
      drivesOf: ({ plan: { live, picks } }) =>
        picks.length > 0 ? [...live, ...picks].map(({ id }) => id) : [],
      run,
    });
    catalog.commitSoon();
  }

  async function run(job: HealJob): Promise<void> {
    if (isStopped) return;
    const isCopied = job.plan.picks.length > 0;
    if (isCopied) copying.add(job.chunkId);
    try {
      const needs = { ...hub, access, limits, stats };
      if (!(await healChunk(needs, job))) hopeless.add(job.chunkId);
    } catch (error) {
      hub.log(`[drive] heal ${job.chunkId.slice(0, 12)}…: ${errorMessage(error)}`);
    } finally {
      copying.delete(job.chunkId);
    }
  }

  return { stats, copying, lookAround, heal, stop };
}
