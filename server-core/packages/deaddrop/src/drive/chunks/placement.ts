/** Where the copies of a chunk go, and putting them there. */
import { AppError } from '@tarvesk/basics';
import { zonedPick } from '../fleet/pickers.ts';
import type { HubState } from '../state.ts';
import type { Chunk, FleetCandidate } from '../types.ts';
import type { Deletions } from './deletions.ts';

/**
 * Spread over failure zones. A drive that is full or does not answer is taken only where nothing else is left: alone in
 * its zone it would else be chosen for every chunk, and fail each time.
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

/** Puts one copy on a drive of the fleet. Gives the drive that has it, which another node may choose otherwise. */
export async function sendCopy(
  { workers, peers }: HubState,
  chunk: Chunk,
  { id, local, endpoint }: FleetCandidate,
  note: string,
): Promise<string | undefined> {
  if (!local) return peers.replicate(endpoint, chunk, id, note);
  return (await workers.put(id, chunk)) ? id : undefined;
}

/** Gives up a copy. False when the drive was not reached: it would keep the copy for ever. */
export async function dropCopy(
  { workers, holders, peers, held, notary }: HubState,
  chunkId: string,
  { id, local, endpoint }: FleetCandidate,
): Promise<boolean> {
  if (!local) return peers.deleteReplica(endpoint, chunkId, id, notary.drop(chunkId, id));
  holders.remove(chunkId, id);
  // Another node counts on this very copy.
  return held.of(chunkId).some(({ drives }) => drives.includes(id)) || workers.delete(id, chunkId);
}

export interface PutOptions {
  /** For whom the chunk is kept, as the records name him. */
  owner?: string | undefined;
  /** The node that the owner wants a copy at. */
  pin?: string | undefined;
  /** The network that it comes from; none for the homeserver beside this node. */
  from?: string | undefined;
}

/** Takes a client's chunk: this node answers for its copies from now on. */
export async function coordinate(
  hub: HubState,
  deletions: Deletions,
  chunk: Chunk,
  { owner, pin, from }: PutOptions,
) {
  const { id, bytes } = chunk;
  const { attribution, backstop, catalog, nodeId, shares, workers } = hub;
  const { rf } = hub.economy;
  // Before anything is stored: the last owner may be giving the same chunk back at this moment.
  if (!catalog.get(id) && !shares.mayBringAnother(from)) throw new AppError('store-full', { status: 503 });
  const isWelcome = !owner || attribution.isOwner(owner) || shares.mayBringOwner(from);
  const name = owner && isWelcome && attribution.attribute(id, owner, bytes.length);
  if (owner && !name) throw new AppError('too-many-owners', { status: 409 });
  await deletions.endOf(id);

  const isNew = !catalog.get(id);
  const isPinned = pin !== undefined && pin === nodeId;
  const [local, { placed, missed }, unowned] = await Promise.all([
    shares.hasRoomOnDisk(from, bytes.length) ? (backstop?.put(chunk) ?? false) : false,
    placeAcrossFleet(hub, chunk, isPinned),
    failureOf(attribution.commit()),
  ]);
  if (local || placed.length > 0 || !isNew) remember(hub, chunk, placed, missed, from);
  // Also with a copy here: after a crash nobody would know which drives to tell when the chunk is given back.
  const [unlisted] = await Promise.all([failureOf(catalog.commit()), local && backstop?.synced()]);
  // The owner's record and the backstop's file are enough to find the chunk again, and to heal it.
  const failure = unowned ?? (local && owner ? undefined : unlisted);

  const own = workers.live().map(({ driveId }) => driveId);
  const stored = placed.length + (local ? 1 : 0);
  // The owner hears that the chunk is not here, and must not pay for it.
  if ((stored === 0 || failure) && name) {
    attribution.release(id, name);
    attribution.commitSoon();
  }
  if (failure) {
    // The caller tries the next node, and these copies would stay on the drives.
    if (isNew && !attribution.has(id)) deletions.delete(id);
    throw failure;
  }
  return {
    ok: stored > 0,
    /** Durable copies, the backstop's among them. */
    stored,
    rf,
    local,
    placed: placed.length,
    /** Drives that confirmed. */
    workers: placed,
    /** One copy is on a drive of the node that the owner asked for. */
    pinned: isPinned && (own.length > 0 ? own.some((drive) => placed.includes(drive)) : local),
  };
}

/** Nobody would heal the chunk after a restart, or know whose it is. */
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
  // On a slow line a copy may be there all the same, though nobody has confirmed it.
  return { placed: [...confirmed], missed: drives.filter((id) => !confirmed.has(id)) };
}

function remember(
  { catalog, fleet }: HubState,
  { id, bytes }: Chunk,
  placed: readonly string[],
  missed: readonly string[],
  from: string | undefined,
): void {
  const former = catalog.get(id)?.targets ?? [];
  const live = new Set(fleet.entries().map((drive) => drive.id));
  catalog.set(id, { targets: [], ...catalog.get(id), size: bytes.length, from });
  // Not forgotten: one that is only away may have the only copy.
  const away = former.filter((drive) => !live.has(drive));
  catalog.move(id, placed, away, Date.now());
  // Healing has it deleted once there are enough.
  const doubted = missed.filter((drive) => !former.includes(drive));
  catalog.move(id, [], doubted, -Date.now());
}
