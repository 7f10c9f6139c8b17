/** Deletes chunks that no owner needs any more from all drives that this node knows, a few at a time. */
import { nextTurn } from '@tarvesk/crypto/next-turn';
import type { FormerDrive } from '../records/catalog.ts';
import type { HubState } from '../state.ts';
import { dropCopy } from './placement.ts';

const PARALLEL = 16;
const LOOKS_A_TURN = 500;

/** The drives that may have a copy of a chunk, each with the time since which it is waited for. */
type Waiting = Map<string, FormerDrive>;

export type Deletions = ReturnType<typeof createDeletions>;

export function createDeletions(hub: HubState) {
  /** Chunks whose deletion has not begun yet, the oldest first. */
  const waiting = new Map<string, PromiseWithResolvers<void>>();
  const running = new Map<string, Promise<void>>();
  /** Chunks that the connected drives have just been told to delete, each with the drives that are still to be told. */
  let told = new Map<string, Waiting>();
  /** By chunk, the time since which a drive that seems to be present could not be told to delete it. */
  const unheard = new Map<string, number>();

  /** Begins to delete a chunk. It counts as gone at once, and its copies are removed soon. */
  function begin(chunkId: string): void {
    hub.catalog.leave(chunkId);
    told.delete(chunkId);
    if (!waiting.has(chunkId)) waiting.set(chunkId, Promise.withResolvers());
    startNext();
  }

  /**
   * Waits for the end of a chunk's deletion before the chunk is stored again. Otherwise the new copies would be
   * removed, too. Thousands of other chunks may be waiting; this one is deleted first.
   */
  async function endOf(chunkId: string): Promise<void> {
    const asked = waiting.get(chunkId);
    start(chunkId);
    await (asked?.promise ?? running.get(chunkId));
    hub.catalog.forget(chunkId);
  }

  /** Goes on with deletions that a restart has interrupted, and tells drives that have come back. */
  async function look(): Promise<void> {
    const { catalog, fleet } = hub;
    const before = told;
    told = new Map();
    let looks = 0;
    for (const [chunkId, { targets }] of catalog.leaving) {
      if (++looks % LOOKS_A_TURN === 0) await nextTurn();
      if (waiting.has(chunkId) || running.has(chunkId)) continue;
      const left = before.get(chunkId);
      const drives = drivesOf(chunkId);
      if (left) catalog.forget(chunkId, left);
      else if (targets.length > 0 || drives.size === 0 || drives.keys().some(fleet.isPresent)) begin(chunkId);
    }
    for (const chunkId of unheard.keys()) if (!catalog.leaving.has(chunkId)) unheard.delete(chunkId);
    catalog.commitSoon();
  }

  function startNext(): void {
    for (const chunkId of waiting.keys()) {
      if (running.size >= PARALLEL) return;
      start(chunkId);
    }
  }

  function start(chunkId: string): void {
    const asked = waiting.get(chunkId);
    if (!asked || running.has(chunkId)) return;
    waiting.delete(chunkId);
    const work = remove(chunkId)
      // If the deletion fails, the chunk stays in the catalogue, and the next `look` tries again.
      .catch(() => {})
      .finally(() => {
        running.delete(chunkId);
        asked.resolve();
        startNext();
      });
    running.set(chunkId, work);
  }

  async function remove(chunkId: string): Promise<void> {
    const { backstop, fleet } = hub;
    const isGone = (await backstop?.delete(chunkId)) ?? true;
    const drives = drivesOf(chunkId);
    const live = fleet.entries().filter(({ id }) => drives.has(id));
    const heard = await Promise.all(live.map((drive) => dropCopy(hub, chunkId, drive)));
    const isOver = !heard.includes(false) || isGivenUp(chunkId);
    for (const [at, { id }] of live.entries()) if (isOver || heard[at]) drives.delete(id);
    if (isOver) unheard.delete(chunkId);
    if (isGone) told.set(chunkId, drives);
  }

  /** Whether this node gives up on a drive that could not be told for long. Each further try would cost a request. */
  function isGivenUp(chunkId: string): boolean {
    const since = unheard.get(chunkId) ?? Date.now();
    unheard.set(chunkId, since);
    return Date.now() - since >= hub.settings.GRACE_MS;
  }

  function drivesOf(chunkId: string): Waiting {
    const { holders, catalog, timing } = hub;
    const { targets = [], gone = [] } = catalog.leaving.get(chunkId) ?? {};
    const now = Date.now();
    const isAwaited = ({ at }: FormerDrive) => Math.abs(now - at) < timing.GONE_FORGET_MS;
    return new Map([
      ...[...gone].filter(([, former]) => isAwaited(former)),
      ...[...holders.of(chunkId).map(({ driveId }) => driveId), ...targets].map(
        (id) => [id, { at: now }] as const,
      ),
    ]);
  }

  return { delete: begin, endOf, look };
}
