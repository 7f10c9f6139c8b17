/** Lets owners give back chunks, and the operator clear away files that belong to nobody. */
import { turnOf } from '@tarvesk/service/shared-loop';
import type { Deletions } from '../chunks/deletions.ts';
import type { HubState } from '../state.ts';

const CHUNKS_A_TURN = 500;
const RECORDS_A_TURN = 5000;
/** A file without an owner may be cleared away after 30 days. */
const UNCLAIMED_GRACE_SEC = 2_592_000;

export interface ReconcileOptions {
  /** When the owner's list arrived. Chunks that were uploaded after that can't be in it. */
  askedAt: number;
  /**
   * Chunks that were uploaded less than so many seconds ago stay: another device of the owner may still be storing a
   * file.
   */
  graceSec?: number;
}

export function createOwners(hub: HubState, deletions: Deletions) {
  /**
   * Gives chunks back. An owner may have several names in the records. For each chunk the first name that holds it
   * counts.
   */
  async function release(owner: string | readonly string[], chunkIds: readonly string[]) {
    const result = { released: 0, deleted: 0, freed: 0 };
    const names = [owner].flat();
    const [first = ''] = names;
    for (const [at, chunkId] of chunkIds.entries()) {
      if (at % CHUNKS_A_TURN === CHUNKS_A_TURN - 1) await turnOf([first]);
      if (names.some((name) => releaseOne(name, chunkId, result, false))) result.released++;
    }
    if (result.released > 0) await commit();
    return result;
  }

  /** Gives back all chunks of an owner except those in `keep`. These are noted for the owner if they weren't yet. */
  async function reconcile(
    owner: string | readonly string[],
    keep: ReadonlySet<string>,
    { askedAt, graceSec = 0 }: ReconcileOptions,
  ) {
    const { attribution, backstop, catalog } = hub;
    const isHere = (chunkId: string) => catalog.get(chunkId) !== undefined || backstop?.has(chunkId) === true;
    const result = { deleted: 0, freed: 0 };
    const names = [owner].flat();
    const [first = ''] = names;
    let bootstrapped = 0;
    let seen = 0;
    for (const chunkId of keep) {
      if (attribution.claim(chunkId, first, isHere)) bootstrapped++;
      if (++seen % CHUNKS_A_TURN === 0) await turnOf([first]);
    }
    const sparedFrom = Math.min(askedAt, Date.now() - Math.max(0, graceSec) * 1000);
    for (const chunkId of attribution.heldBy(names)) {
      if (++seen % RECORDS_A_TURN === 0) await turnOf([first]);
      if (chunkId === undefined || keep.has(chunkId)) continue;
      if ((await putAt(chunkId, graceSec)) >= sparedFrom) continue;
      for (const name of names) releaseOne(name, chunkId, result, true);
    }
    await commit();
    return { ok: true as const, kept: keep.size, bootstrapped, ...result };
  }

  /** Removes old files from the node's own folder of chunks when no owner needs them. */
  async function clearUnclaimed(graceSec: number = UNCLAIMED_GRACE_SEC) {
    const { backstop, attribution, log } = hub;
    if (!backstop) return { ok: false, reason: 'no-backstop' } as const;
    if (attribution.isDamaged) {
      log('[drive] уборка отклонена: файл владельцев чанков не читается и отложен рядом');
      return { ok: false, reason: 'attribution-damaged' } as const;
    }
    const result = { scanned: 0, removed: 0, freed: 0 };
    const before = Date.now() - Math.max(0, graceSec || 0) * 1000;
    for await (const chunkId of backstop.ids()) {
      result.scanned++;
      const file = attribution.has(chunkId) ? undefined : await backstop.fileOf(chunkId);
      if (!file || file.storedAt > before) continue;
      // An upload may have begun meanwhile. It notes its owner before it stores the chunk, so the owners are looked up
      // again.
      if (!(await backstop.delete(chunkId, () => attribution.has(chunkId)))) continue;
      result.removed++;
      result.freed += file.size;
    }
    return { ok: true as const, ...result };
  }

  /** Gives one chunk back. False when the owner doesn't hold it. */
  function releaseOne(
    owner: string,
    chunkId: string,
    result: { deleted: number; freed: number },
    all: boolean,
  ): boolean {
    const { attribution } = hub;
    const size = attribution.sizeOf(chunkId);
    const released = attribution.release(chunkId, owner, { all });
    if (released === 'not-held') return false;
    if (released === 'last') result.freed += size;
    if (!attribution.has(chunkId)) {
      deletions.delete(chunkId);
      result.deleted++;
    }
    return true;
  }

  /** When the chunk was last uploaded. Earlier releases didn't note it: for their chunks the date of the file counts. */
  async function putAt(chunkId: string, graceSec: number): Promise<number> {
    const { attribution, backstop } = hub;
    const known = attribution.putAt(chunkId);
    if (known !== undefined || !(graceSec > 0)) return known ?? 0;
    return (await backstop?.fileOf(chunkId))?.storedAt ?? 0;
  }

  async function commit(): Promise<void> {
    const { attribution, catalog } = hub;
    // The catalogue is saved first, with the mark for deletion. If a crash left only the owners' part, the chunk would
    // stay for good.
    await catalog.commit();
    await attribution.commit();
  }

  return { release, reconcile, clearUnclaimed };
}
