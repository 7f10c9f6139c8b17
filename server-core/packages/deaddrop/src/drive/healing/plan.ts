/** Decides what a chunk needs, by its record and the drives that are present. Nothing is changed here. */
import { pickTargets } from '../chunks/placement.ts';
import { zonedPick } from '../fleet/pickers.ts';
import type { CatalogRecord } from '../records/catalog.ts';
import type { FleetCandidate } from '../types.ts';

export interface FleetView {
  readonly drives: readonly FleetCandidate[];
  readonly byId: ReadonlyMap<string, FleetCandidate>;
  readonly rf: number;
  readonly now: number;
  readonly inGrace: (driveId: string, now: number) => boolean;
  /** How long a node remembers a replaced drive, which may come back with its copy. */
  readonly forgetMs: number;
}

export interface ChunkPlan {
  /** The chunk's record after the surplus copies are deleted. */
  readonly record: CatalogRecord;
  /** Drives whose copies are surplus. */
  readonly drops: readonly FleetCandidate[];
  /** Present drives with a copy, in the order of the record's `targets`. */
  readonly live: readonly FleetCandidate[];
  /** Present drives that may have a copy, but have not confirmed it. */
  readonly doubted: readonly FleetCandidate[];
  /** Drives that have been away for too long. Each new copy replaces one of theirs. */
  readonly due: readonly string[];
  /** Drives that are to receive a copy. */
  readonly picks: readonly FleetCandidate[];
}

/** Whether a chunk needs nothing. Healing looks at every chunk, so this test is quick and makes no objects. */
export const isSettled = ({ targets, gone }: CatalogRecord, { byId, rf }: FleetView): boolean =>
  !gone && targets.length === rf && targets.every((id) => byId.has(id));

export const liveCopies = ({ targets }: CatalogRecord, { byId }: FleetView): number =>
  targets.reduce((count, id) => count + (byId.has(id) ? 1 : 0), 0);

/** Whether a drive that was replaced has come back, perhaps with its copy. */
export const isBack = ({ gone }: CatalogRecord, { byId }: FleetView): boolean =>
  gone?.keys().some((id) => byId.has(id)) ?? false;

/** Whether there will be enough copies if the absent drives come back in time. */
export const isWaitedFor = ({ targets }: CatalogRecord, { byId, rf, now, inGrace }: FleetView): boolean =>
  targets.length >= rf && targets.every((id) => byId.has(id) || inGrace(id, now));

export function planChunk(chunkId: string, record: CatalogRecord, view: FleetView): ChunkPlan {
  const { byId, rf, now, inGrace } = view;
  const live = record.targets.flatMap((id) => byId.get(id) ?? []);
  const targets = [...record.targets];
  const gone = new Map(record.gone);
  const drops: FleetCandidate[] = [];
  const doubted: FleetCandidate[] = [];

  for (const [id, { at, isDoubtful }] of record.gone ?? []) {
    const drive = byId.get(id);
    if (drive) {
      if (live.length < rf && isDoubtful) {
        doubted.push(drive);
        continue;
      }
      gone.delete(id);
      if (live.includes(drive)) continue;
      if (live.length >= rf) drops.push(drive);
      else {
        live.push(drive);
        if (!targets.includes(id)) targets.push(id);
      }
    } else if (now - at > view.forgetMs) gone.delete(id);
  }

  const missing = targets.filter((id) => !byId.has(id));
  if (live.length >= rf) {
    for (const id of missing) gone.set(id, { at: now });
    const kept = live.length > rf ? zonedPick(chunkId, live, rf) : live;
    drops.push(...live.filter((drive) => !kept.includes(drive)));
    const left = live.filter((drive) => kept.includes(drive));
    const settled = { size: record.size, targets: left.map(({ id }) => id), gone };
    return { record: settled, drops, live: left, doubted, due: [], picks: [] };
  }

  const due = missing.filter((id) => !inGrace(id, now));
  const need = rf - live.length - (missing.length - due.length);
  const { size } = record;
  const eligible = need > 0 ? view.drives.filter(({ id }) => !targets.includes(id)) : [];
  const picks = pickTargets({ id: chunkId, size }, eligible, need, live);
  return { record: { size, targets, gone }, drops, live, doubted, due, picks };
}
