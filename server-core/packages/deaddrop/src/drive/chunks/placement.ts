/** Chooses drives for the copies of a chunk, and stores the copies there. */
import { AppError } from '@tarvesk/basics';
import { zonedPick } from '../fleet/pickers.ts';
import type { HubState } from '../state.ts';
import type { Chunk, FleetCandidate } from '../types.ts';
import type { Deletions } from './deletions.ts';

/**
 * Chooses drives in different failure zones. Full and silent drives are taken only when no others are left. A full
 * drive that is alone in its zone would otherwise be chosen for every chunk, and fail each time.
 */
export function pickTargets(
  { id, size }: { id: string; size: number },
  candidates: readonly FleetCandidate[],
  count: number,
  holders: readonly FleetCandidate[] = [],
): FleetCandidate[] {
  const isAble = ({ free, isSilent }: FleetCandidate) => free >= size && !isSilent;
  const picks = zonedPick(id, candidates.filter(isAble), count, holders);
  if (picks.length >= count) return picks;
  const others = candidates.filter((drive) => !isAble(drive));
  return [...picks, ...zonedPick(id, others, count - picks.length, [...holders, ...picks])];
}

/** Stores a copy on a drive. Returns the drive that has taken it, as another node may choose a different one. */
export async function sendCopy(
  { workers, peers }: HubState,
  chunk: Chunk,
  { id, local, endpoint }: FleetCandidate,
  note: string,
): Promise<string | undefined> {
  if (!local) return peers.replicate(endpoint, chunk, id, note);
  return (await workers.put(id, chunk)) ? id : undefined;
}

/** Deletes a copy from a drive. False when the drive was not reached, and so still has the copy. */
export async function dropCopy(
  { workers, holders, peers, held, notary }: HubState,
  chunkId: string,
  { id, local, endpoint }: FleetCandidate,
): Promise<boolean> {
  if (!local) return peers.deleteReplica(endpoint, chunkId, id, notary.drop(chunkId, id));
  holders.remove(chunkId, id);
  // The drive keeps the copy while another node counts on it.
  return held.of(chunkId).some(({ drives }) => drives.includes(id)) || workers.delete(id, chunkId);
}

export interface PutOptions {
  /** The owner's name in the records, as `underKey` makes it. */
  owner?: string | undefined;
  /** The node on which the owner wants a copy. */
  pin?: string | undefined;
}

/** Takes an uploaded chunk. From now on this node is its coordinator, and sees to it that there are enough copies. */
export async function coordinate(
  hub: HubState,
  deletions: Deletions,
  chunk: Chunk,
  { owner, pin }: PutOptions,
) {
  const { id, bytes } = chunk;
  const { attribution, backstop, catalog, nodeId, workers } = hub;
  const { rf } = hub.economy;
  if (!catalog.get(id) && catalog.isFull) throw new AppError('store-full', { status: 503 });
  // The owner is noted before the chunk is stored. The last owner may be giving it back at this moment, and it would be
  // deleted.
  const name = owner && attribution.attribute(id, owner, bytes.length);
  await deletions.endOf(id);

  const isNew = !catalog.get(id);
  const isPinned = pin !== undefined && pin === nodeId;
  const [local, { placed, missed }, unowned] = await Promise.all([
    backstop?.put(chunk) ?? false,
    placeAcrossFleet(hub, chunk, isPinned),
    failureOf(attribution.commit()),
  ]);
  if (local || placed.length > 0 || !isNew) remember(hub, chunk, placed, missed);
  // The catalogue is saved before the upload is confirmed. After a crash, only the catalogue tells which drives have
  // the chunk.
  const [unlisted] = await Promise.all([failureOf(catalog.commit()), local && backstop?.synced()]);
  // If only the catalogue can't be saved, the upload still counts: with the owner's record and this node's own file,
  // the chunk can be found and healed.
  const failure = unowned ?? (local && owner ? undefined : unlisted);

  const own = workers.live().map(({ driveId }) => driveId);
  const stored = placed.length + (local ? 1 : 0);
  // A failed upload must not count for the owner.
  if ((stored === 0 || failure) && name) {
    attribution.release(id, name);
    attribution.commitSoon();
  }
  if (failure) {
    // The client now uploads to another node. So the copies here are deleted, or they would stay on the drives for
    // ever.
    if (isNew && !attribution.has(id)) deletions.delete(id);
    throw failure;
  }
  return {
    ok: stored > 0,
    /** The number of copies, with the one in this node's own folder. */
    stored,
    rf,
    local,
    placed: placed.length,
    /** The drives that have confirmed a copy. */
    workers: placed,
    /** Whether a copy is on the node that the owner asked for. */
    pinned: isPinned && (own.length > 0 ? own.some((drive) => placed.includes(drive)) : local),
  };
}

/**
 * The error of an upload whose records can't be saved. After a restart nobody would heal its chunk or know the owner.
 */
const failureOf = (commit: Promise<void>): Promise<AppError | undefined> =>
  commit.then(
    () => undefined,
    (cause) => new AppError('not-recorded', { status: 503, cause }),
  );

function targetsFor(hub: HubState, { id, bytes }: Chunk, isPinned: boolean): FleetCandidate[] {
  const fleet = hub.fleet.entries();
  const { rf } = hub.economy;
  const size = bytes.length;
  const picks = pickTargets({ id, size }, fleet, rf);
  if (!isPinned || picks.some(({ local }) => local)) return picks;
  const [roomiest] = fleet.filter(({ local }) => local).sort((a, b) => b.free - a.free);
  if (!roomiest) return picks;
  const others = fleet.filter((entry) => entry !== roomiest);
  return [roomiest, ...pickTargets({ id, size }, others, rf - 1, [roomiest])];
}

async function placeAcrossFleet(hub: HubState, chunk: Chunk, isPinned: boolean) {
  const targets = targetsFor(hub, chunk, isPinned);
  const drives = targets.map(({ id }) => id);
  const note = hub.notary.keep(chunk.id, targets);
  const confirmed = new Set<string>();
  await Promise.all(
    targets.map(async (target) => {
      const drive = await sendCopy(hub, chunk, target, note);
      if (drive) confirmed.add(drive);
    }),
  );
  // A drive on a slow line may have stored the copy without confirming it. So it is noted as well.
  return { placed: [...confirmed], missed: drives.filter((id) => !confirmed.has(id)) };
}

function remember(
  { catalog, fleet }: HubState,
  { id, bytes }: Chunk,
  placed: readonly string[],
  missed: readonly string[],
): void {
  const former = catalog.get(id)?.targets ?? [];
  const live = new Set(fleet.entries().map((drive) => drive.id));
  catalog.set(id, { targets: [], ...catalog.get(id), size: bytes.length });
  // Absent drives stay in the chunk's record, as one of them may have the only copy.
  const away = former.filter((drive) => !live.has(drive));
  catalog.move(id, placed, away);
  // An unconfirmed copy is noted as doubtful. Healing deletes it once there are enough others.
  catalog.doubt(
    id,
    missed.filter((drive) => !former.includes(drive)),
  );
}
