/** Keeps every chunk at its number of live copies: finds those that need something, the most endangered first. */
import { errorMessage } from '@tarvesk/basics';
import { runPaced } from '@tarvesk/platform';
import type { CopyKeeper } from '../chunks/copy-keeper.ts';
import { HEAL_BATCH } from '../constants.ts';
import type { CatalogRecord } from '../records/catalog.ts';
import type { HubState } from '../state.ts';
import { type HealJob, healChunk } from './job.ts';
import type { HealLimits } from './limits.ts';
import { type FleetView, isSettled, liveCopies, planChunk } from './plan.ts';
import { runPool } from './pool.ts';
import type { HealStats } from './stats.ts';

/** Chunks looked at, and plans made, before others may have a turn. A plan hashes once for each drive. */
const LOOKS_A_STEP = 500;
const PLANS_A_STEP = 5;
/** Jobs at a time while clients put or read chunks here. */
const BESIDE_TRAFFIC = 3;

export class Healer {
  readonly stats: HealStats;
  /** Chunks that are being copied. */
  readonly now = new Set<string>();
  /** No copy could be made, or nowhere: they must not stand in the way of those where it can. */
  readonly #failed = new Set<string>();
  readonly #hub: HubState;
  readonly #copies: CopyKeeper;
  readonly #limits: HealLimits;
  #running: Promise<void> | undefined;
  #isAskedAgain = false;
  #next: NodeJS.Timeout | undefined;
  #isStopped = false;

  constructor(hub: HubState, copies: CopyKeeper, limits: HealLimits, stats: HealStats) {
    this.#hub = hub;
    this.#copies = copies;
    this.#limits = limits;
    this.stats = stats;
  }

  /** One pass. A call during a pass makes another one follow it at once. */
  heal(): Promise<void> {
    clearTimeout(this.#next);
    if (this.#running) this.#isAskedAgain = true;
    this.#running ??= this.#pass()
      .then((isMoreLeft) => {
        if ((isMoreLeft || this.#isAskedAgain) && !this.#isStopped) this.#soon();
      })
      .catch((error) => this.#hub.log(`[drive] heal: ${errorMessage(error)}`))
      .finally(() => {
        this.#running = undefined;
        this.#isAskedAgain = false;
      });
    return this.#running;
  }

  /** Resolves when the copies on their way have arrived or failed. */
  async stop(): Promise<void> {
    this.#isStopped = true;
    clearTimeout(this.#next);
    await this.#running;
  }

  #soon(): void {
    this.#next = setTimeout(() => void this.heal(), this.#hub.timing.HEAL_FAST_MS).unref();
  }

  /** Whether another pass should follow: something is left over, or copies were made and more may be possible now. */
  async #pass(): Promise<boolean> {
    const { catalog } = this.#hub;
    if (catalog.size === 0) return false;
    const began = performance.now();
    const found = await this.#endangered();
    const looked = performance.now();
    const before = this.stats.done;
    let at = 0;
    // With very many chunks most of the time would go into looking at them: then a pass does more than one batch.
    while (at < found.length && !this.#isStopped) {
      await this.#healBatch(found.slice(at, at + HEAL_BATCH));
      at += HEAL_BATCH;
      if (performance.now() - looked >= looked - began) break;
    }
    this.stats.trim();
    const isFreshLeft = found.slice(at).some((chunkId) => !this.#failed.has(chunkId));
    if (!isFreshLeft) this.#failed.clear();
    return isFreshLeft || this.stats.done > before;
  }

  #view(): FleetView {
    const { fleet, economy, clock, timing } = this.#hub;
    const now = Date.now();
    const drives = fleet.entries(now);
    for (const { id } of drives) clock.see(id, now);
    const byId = new Map(drives.map((drive) => [drive.id, drive]));
    return { drives, byId, rf: economy.rf, now, inGrace: clock.inGrace, forgetMs: timing.GONE_FORGET_MS };
  }

  /** Those with the fewest live copies first. */
  async #endangered(): Promise<string[]> {
    const { catalog, backstop } = this.#hub;
    const view = this.#view();
    const byCopies: string[][] = [];
    const failed: string[] = [];
    const isFailed = (chunkId: string) => this.#failed.has(chunkId);
    function* looks(): Generator<number> {
      let count = 0;
      for (const [chunkId, record] of catalog) {
        if (++count % LOOKS_A_STEP === 0) yield LOOKS_A_STEP;
        if (isSettled(record, view) || isWaitedFor(record, view)) continue;
        const copies = liveCopies(record, view);
        // Every drive there is has one; it waits for others.
        if (copies < view.rf && copies === view.byId.size) continue;
        // Nothing to copy from, until a drive comes back.
        if (copies === 0 && !backstop?.has(chunkId) && !isBack(record, view)) continue;
        if (isFailed(chunkId)) {
          failed.push(chunkId);
          continue;
        }
        const group = byCopies[copies] ?? [];
        byCopies[copies] = group;
        group.push(chunkId);
      }
    }
    await runPaced(looks(), undefined, () => this.#isStopped);
    return [...byCopies.flat(), ...failed];
  }

  /** Planned only now: much may have changed since the chunk was found. */
  async #healBatch(chunkIds: readonly string[]): Promise<void> {
    const { catalog, settings, traffic } = this.#hub;
    const view = this.#view();
    const jobs: HealJob[] = [];
    function* plans(): Generator<number> {
      for (const [at, chunkId] of chunkIds.entries()) {
        const record = catalog.get(chunkId);
        if (record) jobs.push({ chunkId, plan: planChunk(chunkId, record, view) });
        if (at % PLANS_A_STEP === 0) yield PLANS_A_STEP;
      }
    }
    await runPaced(plans(), undefined, () => this.#isStopped);
    await runPool(jobs, {
      // Those who wait for an answer go first.
      parallel: () => (traffic.waiting > 0 ? Math.min(BESIDE_TRAFFIC, settings.HEAL_PAR) : settings.HEAL_PAR),
      perTarget: settings.HEAL_PER_DRIVE,
      targetsOf: ({ plan }) => plan.picks,
      run: (job) => this.#run(job, view),
    });
    catalog.commitSoon();
  }

  async #run(job: HealJob, view: FleetView): Promise<void> {
    if (this.#isStopped) return;
    const isCopied = job.plan.picks.length > 0;
    if (isCopied) this.now.add(job.chunkId);
    try {
      const needs = { ...this.#hub, copies: this.#copies, limits: this.#limits, stats: this.stats };
      if (!(await healChunk(needs, job, view))) this.#failed.add(job.chunkId);
    } catch (error) {
      this.#hub.log(`[drive] heal ${job.chunkId.slice(0, 12)}…: ${errorMessage(error)}`);
    } finally {
      this.now.delete(job.chunkId);
    }
  }
}

const isBack = ({ gone }: CatalogRecord, { byId }: FleetView): boolean =>
  [...(gone?.keys() ?? [])].some((id) => byId.has(id));

/** Nothing to do but to wait: the copies would be enough if the absent drives came back in time. */
const isWaitedFor = ({ targets, gone }: CatalogRecord, view: FleetView): boolean =>
  !gone &&
  targets.length === view.rf &&
  targets.every((id) => view.byId.has(id) || view.inGrace(id, view.now));
