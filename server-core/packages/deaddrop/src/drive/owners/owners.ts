/** What owners give back, and what the operator may clear away. */
import { turnOf } from '@tarvesk/service/shared-loop';
import type { Deletions } from '../chunks/deletions.ts';
import type { HubState } from '../state.ts';

const CHUNKS_A_TURN = 500;
const RECORDS_A_TURN = 5000;
/** 30 days. */
const UNCLAIMED_GRACE_SEC = 2_592_000;

export interface ReconcileOptions {
  /** When the owner said what it keeps: what it has put since can't be in the list. */
  askedAt: number;
  /** Spares what was put within so many seconds: another device of the owner may still be storing it. */
  graceSec?: number;
  /** The network that asks; none for this machine. */
  from?: string | undefined;
}

export function createOwners(hub: HubState, deletions: Deletions) {
  /** Of several names each chunk is given back for the first one that holds it. */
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

  /** `keep` is everything that the owner still needs; what it didn't hold yet it holds under the first name. */
  async function reconcile(
    owner: string | readonly string[],
    keep: ReadonlySet<string>,
    { askedAt, graceSec = 0, from }: ReconcileOptions,
  ) {
    const { attribution, backstop, catalog, shares } = hub;
    const isHere = (chunkId: string) => catalog.get(chunkId) !== undefined || backstop?.has(chunkId) === true;
    const result = { deleted: 0, freed: 0 };
    const names = [owner].flat();
    const [first = ''] = names;
    let bootstrapped = 0;
    let seen = 0;
    for (const chunkId of keep) {
      const isWelcome = () => shares.mayBringOwner(from);
      if (attribution.claim(chunkId, first, isHere, isWelcome)) bootstrapped++;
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

  /** Removes old files of the backstop that no owner refers to. */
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
      // A put names its owner first: the chunk may be needed again by now.
      if (!(await backstop.delete(chunkId, () => attribution.has(chunkId)))) continue;
      result.removed++;
      result.freed += file.size;
    }
    return { ok: true as const, ...result };
  }

  /** False when the owner doesn't hold the chunk. */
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

  /** Earlier versions have not noted it: of theirs only the backstop's file knows the time. */
  async function putAt(chunkId: string, graceSec: number): Promise<number> {
    const { attribution, backstop } = hub;
    const known = attribution.putAt(chunkId);
    if (known !== undefined || !(graceSec > 0)) return known ?? 0;
    return (await backstop?.fileOf(chunkId))?.storedAt ?? 0;
  }

  async function commit(): Promise<void> {
    const { attribution, catalog } = hub;
    // In this order: a chunk without an owner is deleted only where the catalogue says so.
    await catalog.commit();
    await attribution.commit();
  }

  return { release, reconcile, clearUnclaimed };
}
