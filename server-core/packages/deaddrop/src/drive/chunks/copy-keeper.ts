/** Reading and giving up the copies that this node answers for, wherever in the fleet they are. */
import type { HubState } from '../state.ts';
import type { Chunk, FleetCandidate } from '../types.ts';
import type { ChunkAccess } from './chunk-access.ts';

export type CopyKeeper = ReturnType<typeof createCopyKeeper>;

export function createCopyKeeper(hub: HubState, access: ChunkAccess) {
  /** A whole copy: the backstop's, else that of the holder with the fewest failures. */
  async function read(chunkId: string, holders: readonly FleetCandidate[]): Promise<Chunk | undefined> {
    const { backstop, speeds, workers, peers } = hub;
    const stored = await backstop?.get(chunkId);
    if (stored) return stored;
    for (const { id, local, endpoint } of holders.toSorted(
      (a, b) => speeds.of(a.id).fail - speeds.of(b.id).fail,
    )) {
      const entry = local ? workers.liveOne(id) : undefined;
      const copy = entry ? access.read(entry, chunkId) : peers.get(endpoint, chunkId);
      const chunk = await copy.catch(() => undefined);
      if (chunk) return chunk;
    }
    return undefined;
  }

  /** Nodes that a copy can be fetched from, in random order, so that not all read from the same one. */
  function sourceUrls(holders: readonly FleetCandidate[]): string[] {
    const urls = [...new Set(holders.map(({ endpoint }) => endpoint))].filter(Boolean);
    for (let at = urls.length - 1; at > 0; at--) {
      const other = Math.floor(Math.random() * (at + 1));
      [urls[at], urls[other]] = [urls[other] ?? '', urls[at] ?? ''];
    }
    return urls;
  }

  /** False when the drive was not reached: it would keep the copy for ever. */
  async function drop(drive: FleetCandidate, chunkId: string): Promise<boolean> {
    const { workers, holders, peers, held, notary } = hub;
    if (!drive.local) return peers.deleteReplica(drive.endpoint, chunkId, drive.id, notary.drop(chunkId));
    holders.remove(chunkId, drive.id);
    // Another node counts on this very copy.
    if (held.of(chunkId).some(({ drives }) => drives.includes(drive.id))) return true;
    return workers.delete(drive.id, chunkId);
  }

  /** Holders that say for certain that they have no copy. */
  async function emptyHolders(chunkId: string, holders: readonly FleetCandidate[]): Promise<string[]> {
    const { peers } = hub;
    const answers = await Promise.all(
      holders.map(async ({ id, local, endpoint }) =>
        !local && (await peers.has(endpoint, chunkId)) === false ? id : undefined,
      ),
    );
    return answers.filter((id) => id !== undefined);
  }

  return { read, sourceUrls, drop, emptyHolders };
}
