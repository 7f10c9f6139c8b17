/** Removes chunks that nobody needs any more, from everywhere this node knows, a few at a time. */
import { nextTurn } from '@tarvesk/crypto/next-turn';
import type { HubState } from '../state.ts';
import { dropCopy } from './placement.ts';

const PARALLEL = 16;
const LOOKS_A_TURN = 500;

/** Drives that may have a copy, and since when each is waited for. */
type Waiting = Map<string, number>;

export type Deletions = ReturnType<typeof createDeletions>;

export function createDeletions(hub: HubState) {
  /** Oldest first. */
  const waiting = new Map<string, PromiseWithResolvers<void>>();
  const running = new Map<string, Promise<void>>();
  /** What is left to do once the drives that were told have heard it, as they have at the next look. */
  let told = new Map<string, Waiting>();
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

  /** Goes on with what a restart has cut off, and with drives that have come back. */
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
    const heard = await Promise.all(live.map((drive) => dropCopy(hub, chunkId, drive)));
    const isOver = !heard.includes(false) || isGivenUp(chunkId);
    for (const [at, { id }] of live.entries()) if (isOver || heard[at]) drives.delete(id);
    if (isOver) unheard.delete(chunkId);
    if (isGone) told.set(chunkId, drives);
  }

  /** Its node may answer everybody but us, and each further try costs a request. */
  function isGivenUp(chunkId: string): boolean {
    const since = unheard.get(chunkId) ?? Date.now();
    unheard.set(chunkId, since);
    return Date.now() - since >= hub.settings.GRACE_MS;
  }

  function drivesOf(chunkId: string): Waiting {
    const { holders, catalog, timing } = hub;
    const { targets = [], gone = [] } = catalog.leaving.get(chunkId) ?? {};
    const now = Date.now();
    const isAwaited = (at: number) => Math.abs(now - Math.abs(at)) < timing.GONE_FORGET_MS;
    return new Map([
      ...[...gone].filter(([, at]) => isAwaited(at)),
      ...[...holders.of(chunkId).map(({ driveId }) => driveId), ...targets].map((id) => [id, now] as const),
    ]);
  }

  return { delete: begin, endOf, look };
}
