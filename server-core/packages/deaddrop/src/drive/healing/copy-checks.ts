/**
 * Fetches a copy now and then that a drive or another node says it has. They could else confirm everything and keep
 * nothing, and nobody would know before the chunk is needed.
 */
import type { ChunkAccess } from '../chunks/chunk-access.ts';
import type { HubState } from '../state.ts';
import type { FleetCandidate } from '../types.ts';

/** Looked through in one go for a copy on a live drive. */
const LOOKS = 5000;
/** Who can't show so many copies in a row, though he answers, is not counted on. */
const FAILURES = 5;

/** Who answers for its copies: the drive itself, or another node for all of its drives. */
const keeperOf = ({ id, local, endpoint }: FleetCandidate): string => (local ? id : endpoint);

type Copy = readonly [chunkId: string, drive: FleetCandidate];

export function createCopyChecks(hub: HubState, access: Pick<ChunkAccess, 'read'>) {
  let chunks: Iterator<[string, { readonly targets: readonly string[] }]> | undefined;

  /** One copy, and more of the same keeper as long as they are missing. */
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
    for (const driveId of fleet.leaveOut(keeper)) await catalog.doubt(driveId);
  }

  /** From where the last look ended: in time every chunk has its turn. */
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

  /** Only where the keeper itself answers: a slow line or a proxy's error page says nothing of the copy. */
  async function isMissing([chunkId, { id, local, endpoint }]: Copy): Promise<boolean> {
    const { peers, catalog, workers } = hub;
    if (local) {
      const entry = workers.liveOne(id);
      // A missing one is forgotten there.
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
    catalog.move(chunkId, [], [id], -Date.now());
    catalog.commitSoon();
    return true;
  }

  /** One copy of another node and one on an own drive: whoever has many must not hide the others. */
  return async (): Promise<void> => {
    await look((drive) => !drive.local);
    await look((drive) => drive.local);
  };
}
