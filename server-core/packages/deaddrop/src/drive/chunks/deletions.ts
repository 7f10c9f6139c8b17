/** Removes chunks that nobody needs any more, from everywhere this node knows, a few at a time. */
import { nextTurn } from '@tarvesk/crypto/next-turn';
import type { HubState } from '../state.ts';
import { dropCopy } from './placement.ts';

const PARALLEL = 16;
const LOOKS_A_TURN = 500;

export type Deletions = ReturnType<typeof createDeletions>;

export function createDeletions(hub: HubState) {
  /** Oldest first. */
  const waiting = new Map<string, PromiseWithResolvers<void>>();
  const running = new Map<string, Promise<void>>();
  /** All drives that are here were told. The catalogue forgets them at the next look: by then the drives have heard it. */
  let told = new Set<string>();
  /** Since when a drive that seems to be here could not be told. */
  const unheard = new Map<string, number>();

  /** The chunk counts no more from now on, and leaves the disks soon. */
  function begin(chunkId: string): void {
    hub.catalog.leave(chunkId);
    told.delete(chunkId);
    if (!waiting.has(chunkId)) waiting.set(chunkId, Promise.withResolvers());
    startNext();
  }

  /**
   * Who puts the chunk anew waits for this, or the old deletion would take the new copies. But not for the others: a node
   * that answers late holds up thousands.
   */
  async function endOf(chunkId: string): Promise<void> {
    const asked = waiting.get(chunkId);
    start(chunkId);
    await (asked?.promise ?? running.get(chunkId));
    hub.catalog.forget(chunkId);
  }

  /** Goes on with what a restart has cut off, and with drives that were away for a moment. Longer ones keep their copies. */
  async function look(): Promise<void> {
    const { catalog } = hub;
    const before = told;
    told = new Set();
    let looks = 0;
    for (const chunkId of catalog.leaving.keys()) {
      if (++looks % LOOKS_A_TURN === 0) await nextTurn();
      if (before.has(chunkId)) catalog.forget(chunkId);
      else if (!running.has(chunkId) && !isAwaited(chunkId)) begin(chunkId);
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
      // It is still in the catalogue, and comes up again.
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
    const isWaitedFor = isAwaited(chunkId);
    const heard = await Promise.all(live.map((drive) => dropCopy(hub, chunkId, drive)));
    if (isGone && !isWaitedFor && (!heard.includes(false) || isGivenUp(chunkId))) told.add(chunkId);
  }

  /** Its node may answer everybody but us: it is waited for no longer than an absent drive. */
  function isGivenUp(chunkId: string): boolean {
    const since = unheard.get(chunkId) ?? Date.now();
    unheard.set(chunkId, since);
    return Date.now() - since >= hub.settings.GRACE_MS;
  }

  function drivesOf(chunkId: string): Set<string> {
    const { holders, catalog } = hub;
    const { targets = [], gone } = catalog.leaving.get(chunkId) ?? {};
    return new Set([
      ...holders.of(chunkId).map(({ driveId }) => driveId),
      ...targets,
      ...(gone?.keys() ?? []),
    ]);
  }

  const isAwaited = (chunkId: string): boolean => hub.fleet.isAnyAwaited(drivesOf(chunkId));

  return { delete: begin, endOf, look };
}
