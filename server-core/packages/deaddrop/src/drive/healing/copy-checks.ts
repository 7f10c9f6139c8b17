/**
 * Now and then fetches a copy that a drive or another node has confirmed. Without this, a drive that keeps nothing
 * would be noticed only when a user's file is gone.
 */
import type { ChunkAccess } from '../chunks/chunk-access.ts';
import type { HubState } from '../state.ts';
import type { FleetCandidate } from '../types.ts';

/** The most chunks that one search for a copy to check goes through. */
const LOOKS = 5000;
/** After so many missing copies in a row, a drive or node is avoided for a day. */
const FAILURES = 5;

/** The id of a drive connected here, or the address of the node that answers for a drive elsewhere. */
const keeperOf = ({ id, local, endpoint }: FleetCandidate): string => (local ? id : endpoint);

type Copy = readonly [chunkId: string, drive: FleetCandidate];

export function createCopyChecks(hub: HubState, access: Pick<ChunkAccess, 'read'>) {
  let chunks: Iterator<[string, { readonly targets: readonly string[] }]> | undefined;

  /** Checks one copy. If it is missing, further copies of the same drive or node are checked. */
  async function look(isMeant: (drive: FleetCandidate) => boolean): Promise<void> {
    const { fleet, catalog, log } = hub;
    let keeper: string | undefined;
    for (let failures = 0; failures < FAILURES; failures++) {
      const copy = next((drive) => isMeant(drive) && (!keeper || keeperOf(drive) === keeper));
      if (!copy || !(await isMissing(copy))) return;
      keeper = keeperOf(copy[1]);
    }
    if (!keeper) return;
    log(`[drive] ${keeper} не отдаёт копии, которые подтвердил: день без него`);
    for (const driveId of fleet.leaveOut(keeper)) await catalog.doubtAllOn(driveId);
  }

  /** Finds a copy to check. The search goes on where the last one ended, so that every chunk has its turn. */
  function next(isMeant: (drive: FleetCandidate) => boolean): Copy | undefined {
    const { catalog, fleet } = hub;
    const drives = fleet.entries().filter(isMeant);
    const byId = new Map(drives.map((drive) => [drive.id, drive]));
    if (byId.size === 0) return undefined;
    for (let looks = Math.min(LOOKS, catalog.size); looks > 0; looks--) {
      chunks ??= catalog[Symbol.iterator]();
      const { value, done } = chunks.next();
      if (done) {
        chunks = undefined;
        looks++;
        continue;
      }
      const [chunkId, { targets }] = value;
      const held = targets.map((id) => byId.get(id)).filter((drive) => drive !== undefined);
      const drive = held[Math.floor(Math.random() * held.length)];
      if (drive) return [chunkId, drive];
    }
    return undefined;
  }

  /** Whether a copy is certainly missing. A slow line or a proxy's error page proves nothing. */
  async function isMissing([chunkId, { id, local, endpoint }]: Copy): Promise<boolean> {
    const { peers, catalog, workers } = hub;
    if (local) {
      const entry = workers.liveOne(id);
      // `read` itself takes a missing copy out of the catalogue.
      return entry
        ? access.read(entry, chunkId).then(
            (chunk) => !chunk,
            () => false,
          )
        : false;
    }
    if (await peers.get(endpoint, chunkId)) return false;
    if (peers.isSilent(endpoint) || (await peers.has(endpoint, chunkId)) === undefined) return false;
    if (!catalog.get(chunkId)?.targets.includes(id)) return false;
    catalog.doubt(chunkId, [id]);
    catalog.commitSoon();
    return true;
  }

  /** Checks one copy on another node and one on a drive connected here, so that both kinds have their turn. */
  return async (): Promise<void> => {
    await look((drive) => !drive.local);
    await look((drive) => drive.local);
  };
}
