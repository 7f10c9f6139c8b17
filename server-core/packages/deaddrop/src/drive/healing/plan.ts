/** What a chunk needs: pure, from its record and a look at the fleet. */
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
  /** How long a replaced drive may still come back. */
  readonly forgetMs: number;
}

export interface ChunkPlan {
  /** The record as it stands once the drops are done. */
  readonly record: CatalogRecord;
  /** Drives whose copies are surplus. */
  readonly drops: readonly string[];
  /** Live holders, in target order. */
  readonly live: readonly string[];
  /** Live drives that may have a copy which doesn't count. */
  readonly doubted: readonly string[];
  /** Missing holders past their grace: each copy made replaces one. */
  readonly due: readonly string[];
  /** Drives that are to receive a copy. */
  readonly picks: readonly string[];
}

/** The common case, without making anything: a pass looks at every chunk. */
export const isSettled = ({ targets, gone }: CatalogRecord, { byId, rf }: FleetView): boolean =>
  !gone && targets.length === rf && targets.every((id) => byId.has(id));

export const liveCopies = ({ targets }: CatalogRecord, { byId }: FleetView): number =>
  targets.reduce((count, id) => count + (byId.has(id) ? 1 : 0), 0);

/** There is one again on a drive that was replaced. */
export const isBack = ({ gone }: CatalogRecord, { byId }: FleetView): boolean =>
  gone?.keys().some((id) => byId.has(id)) ?? false;

/** The copies will be enough if the absent drives come back in time. */
export const isWaitedFor = ({ targets }: CatalogRecord, { byId, rf, now, inGrace }: FleetView): boolean =>
  targets.length >= rf && targets.every((id) => byId.has(id) || inGrace(id, now));

export function planChunk(chunkId: string, record: CatalogRecord, view: FleetView): ChunkPlan {
  const { byId, rf, now, inGrace } = view;
  const live = record.targets.filter((id) => byId.has(id));
  const targets = [...record.targets];
  const gone = new Map(record.gone);
  const drops: string[] = [];
  const doubted: string[] = [];

  for (const [id, at] of record.gone ?? []) {
    if (byId.has(id)) {
      if (live.length < rf && at < 0) {
        doubted.push(id);
        continue;
      }
      gone.delete(id);
      if (live.includes(id)) continue;
      if (live.length >= rf) drops.push(id);
      else {
        live.push(id);
        if (!targets.includes(id)) targets.push(id);
      }
    } else if (now - Math.abs(at) > view.forgetMs) gone.delete(id);
  }

  const missing = targets.filter((id) => !byId.has(id));
  if (live.length >= rf) {
    for (const id of missing) gone.set(id, now);
    const kept = live.length > rf ? zonedPick(chunkId, entriesOf(live, view), rf) : live;
    drops.push(...live.filter((id) => !kept.includes(id)));
    const left = live.filter((id) => kept.includes(id));
    return {
      record: { size: record.size, targets: left, gone },
      drops,
      live: left,
      doubted,
      due: [],
      picks: [],
    };
  }

  const due = missing.filter((id) => !inGrace(id, now));
  const need = rf - live.length - (missing.length - due.length);
  const plan = { record: { size: record.size, targets, gone }, drops, live, doubted, due };
  return { ...plan, picks: need > 0 ? picksFor(chunkId, plan, need, view) : [] };
}

export const entriesOf = (ids: readonly string[], { byId }: FleetView): FleetCandidate[] =>
  ids.map((id) => byId.get(id)).filter((drive) => drive !== undefined);

function picksFor(
  chunkId: string,
  { record, live }: Pick<ChunkPlan, 'record' | 'live'>,
  need: number,
  view: FleetView,
): string[] {
  const { size, targets } = record;
  const eligible = view.drives.filter(({ id }) => !targets.includes(id));
  return pickTargets({ id: chunkId, size }, eligible, need, entriesOf(live, view));
}
