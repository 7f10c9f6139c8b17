/** Carries out the plan for one chunk: deletes surplus copies, and makes the missing ones. */
import { isDeepStrictEqual } from 'node:util';
import { atRandom } from '@tarvesk/basics';
import type { ChunkAccess } from '../chunks/chunk-access.ts';
import { dropCopy, sendCopy } from '../chunks/placement.ts';
import type { CatalogRecord } from '../records/catalog.ts';
import type { HubState } from '../state.ts';
import type { Chunk, FleetCandidate } from '../types.ts';
import type { HealLimits } from './limits.ts';
import type { ChunkPlan } from './plan.ts';
import type { HealStats } from './stats.ts';

export interface HealNeeds extends HubState {
  readonly access: ChunkAccess;
  readonly limits: HealLimits;
  readonly stats: HealStats;
}

export interface HealJob {
  readonly chunkId: string;
  readonly plan: ChunkPlan;
}

const short = (chunkId: string): string => `${chunkId.slice(0, 12)}…`;

/** Heals one chunk. False when a copy was missing and none could be made. */
export async function healChunk(hub: HealNeeds, { chunkId, plan }: HealJob): Promise<boolean> {
  const { catalog, fleet, log } = hub;
  const { rf } = hub.economy;
  const { drops, picks, live, doubted, due, record } = plan;
  if (isChanged(catalog.get(chunkId), record)) catalog.set(chunkId, record);
  // The record is saved before surplus copies are deleted. Otherwise, after a crash, the next plan could choose other
  // drives and delete the copies that were left.
  if (drops.length > 0) await catalog.commit();
  const kept: string[] = [];
  for (const drive of drops) if (!(await dropCopy(hub, chunkId, drive))) kept.push(drive.id);
  catalog.doubt(chunkId, kept);
  if (drops.length > kept.length) {
    const count = drops.length - kept.length;
    log(`[drive] rf↓: снял ${count} лишн. копи(й) ${short(chunkId)} (теперь ${rf})`);
  }
  if (picks.length === 0) return drops.length > 0 || live.length >= rf;

  const made = await makeCopies(hub, chunkId, picks, [...live, ...doubted]);
  const missed = picks.map(({ id }) => id).filter((id) => !made.includes(id));
  catalog.doubt(chunkId, missed);
  if (made.length === 0) {
    // Drives whose nodes have no copy stay in the record as doubtful: a drive may only have left its node a moment ago.
    catalog.doubt(chunkId, await emptyHolders(hub, chunkId, live));
    return false;
  }
  const replaced = due.slice(0, made.length);
  const isKept = catalog.move(chunkId, made, replaced);
  if (isKept) {
    const { length } = live;
    log(`[drive] heal ${short(chunkId)} копий ${length}→${length + made.length}/${rf}`);
  } else {
    // The last owner gave the chunk back while it was copied, so the new copies are deleted.
    for (const drive of fleet.entries()) if (made.includes(drive.id)) await dropCopy(hub, chunkId, drive);
  }
  return true;
}

const drivesIn = ({ targets, gone }: CatalogRecord) => [targets, new Set(gone?.keys())];
const isChanged = (now: CatalogRecord | undefined, next: CatalogRecord): boolean =>
  now !== undefined && !isDeepStrictEqual(drivesIn(now), drivesIn(next));

/** Makes copies, and returns the drives that have the chunk now. Other nodes fetch it themselves if they can. */
async function makeCopies(
  hub: HealNeeds,
  chunkId: string,
  picks: readonly FleetCandidate[],
  holders: readonly FleetCandidate[],
): Promise<string[]> {
  const { peers, stats } = hub;
  const note = hub.notary.keep(chunkId, [...holders, ...picks]);
  const from = sourceUrls(holders);
  const made: string[] = [];
  // A node that is the only source isn't told to fetch the chunk: it could confirm a copy that it doesn't have. This
  // node sends the bytes instead.
  const byUs = picks.filter(({ local, endpoint }) => local || from.every((url) => url === endpoint));

  await Promise.all(
    picks
      .filter((drive) => !byUs.includes(drive))
      .map(async (drive) => {
        const { result, ms } = await stats.timed('xfer', () =>
          peers.pull(drive.endpoint, chunkId, from, drive.id, note),
        );
        if (result === 'no-route') {
          byUs.push(drive);
          return;
        }
        stats.copied(drive.id, result.bytes, ms, result.ok);
        if (result.ok) made.push(result.driveId);
      }),
  );
  if (byUs.length > 0) made.push(...(await relay(hub, chunkId, byUs, holders, note)));
  return [...new Set(made)];
}

/** Reads the chunk once and sends it to all `drives`. */
async function relay(
  hub: HealNeeds,
  chunkId: string,
  drives: readonly FleetCandidate[],
  holders: readonly FleetCandidate[],
  note: string,
): Promise<string[]> {
  const { limits, stats, catalog } = hub;
  return limits.holding(catalog.get(chunkId)?.size ?? 0, async () => {
    const { result: chunk } = await stats.timed('read', () => readCopy(hub, chunkId, holders));
    if (!chunk) return [];
    const { length } = chunk.bytes;
    await limits.throttle(length * drives.length);
    const made = await Promise.all(
      drives.map(async (drive) => {
        const step = drive.local ? 'write' : 'xfer';
        const { result: taken, ms } = await stats.timed(step, () => sendCopy(hub, chunk, drive, note));
        stats.copied(drive.id, length, ms, taken !== undefined);
        return taken;
      }),
    );
    return made.filter((id) => id !== undefined);
  });
}

/**
 * Reads a copy from this node's own file, or else from a drive. Silent drives and those with many failures come last.
 */
async function readCopy(
  { backstop, stats, workers, peers, access, timing }: HealNeeds,
  chunkId: string,
  holders: readonly FleetCandidate[],
): Promise<Chunk | undefined> {
  let chunk = await backstop?.get(chunkId);
  const silentUntil = (id: string) => workers.liveOne(id)?.silentUntil ?? 0;
  for (const { id, endpoint } of holders.toSorted(
    (a, b) => silentUntil(a.id) - silentUntil(b.id) || stats.speedOf(a.id).fail - stats.speedOf(b.id).fail,
  )) {
    if (chunk) break;
    const entry = workers.liveOne(id);
    // Healing waits longer for a copy than a client would: chunks of older clients have up to 8 MiB.
    const copy = entry ? access.read(entry, chunkId, timing.PULL_TIMEOUT) : peers.get(endpoint, chunkId);
    chunk = await copy.catch(() => undefined);
  }
  return chunk;
}

/** Addresses of nodes from which a copy can be fetched. Their order is random, so that the requests are spread. */
const sourceUrls = (holders: readonly FleetCandidate[]): string[] =>
  atRandom([...new Set(holders.map(({ endpoint }) => endpoint))].filter(Boolean));

/** Drives that should have a copy, but whose nodes say for certain that they have none. */
async function emptyHolders({ peers }: HealNeeds, chunkId: string, holders: readonly FleetCandidate[]) {
  const others = holders.filter(({ local }) => !local);
  const answers = await Promise.all(others.map(({ endpoint }) => peers.has(endpoint, chunkId)));
  return others.filter((_, at) => answers[at] === false).map(({ id }) => id);
}
