/**
 * Takes over chunks whose coordinator, the node that kept up their copies, is gone for good. Otherwise lost copies
 * would never be replaced.
 */
import { inParallel } from '@tarvesk/basics';
import type { ChunkAccess } from '../chunks/chunk-access.ts';
import { hrwPick } from '../fleet/pickers.ts';
import type { HubState } from '../state.ts';
import type { FleetCandidate } from '../types.ts';
import type { Note } from './notes.ts';
import type { OwnersWord } from './owners-word.ts';

const PARALLEL = 4;
/** How many chunks are taken over as a group. All at once would take too much memory. */
const BATCH = 500;

export function createInheritance(hub: HubState, access: ChunkAccess, { giveUp }: OwnersWord) {
  /**
   * Takes over a chunk when it is this node's turn. All nodes compute the same order of the chunk's drives. The node of
   * the first drive has its turn after a day, and that of the second a day later.
   */
  async function take(chunkId: string, note: Note): Promise<boolean> {
    const { fleet, catalog, attribution, held, workers } = hub;
    const drives = fleet.entries().filter(({ id }) => note.drives.includes(id));
    const ids = drives.map(({ id }) => id);
    const order = hrwPick(chunkId, ids, ids.length);
    const place = order.findIndex(workers.liveOne);
    const own = workers.liveOne(order[place] ?? '');
    if (!own || !hub.fleet.isLost(note.node, place + 1)) return false;

    const known = catalog.get(chunkId);
    if (!known && catalog.isFull) return false;
    const size = known?.size ?? (await access.read(own, chunkId).catch(() => undefined))?.bytes.length;
    if (size === undefined) return false;
    for (const owner of note.owners) {
      // Several nodes may take over one chunk. Only the first of them counts its size for the owner.
      if (!attribution.isHeldBy(chunkId, owner))
        attribution.attribute(chunkId, owner, place === 0 ? size : 0);
    }
    if (!known) {
      const targets = await holdersAmong(chunkId, drives, own.driveId);
      catalog.set(chunkId, { size, targets });
    }
    await Promise.all([catalog.commit(), attribution.commit()]);
    held.remove(chunkId, note.node);
    return true;
  }

  /**
   * Finds the drives that still have the chunk. Their nodes store it anew, which checks the copy, and get this node's
   * note. Without the note, another node could order them to delete the copy.
   */
  async function holdersAmong(
    chunkId: string,
    drives: readonly FleetCandidate[],
    own: string,
  ): Promise<string[]> {
    const { peers, holders, notary } = hub;
    const note = notary.keep(chunkId, drives);
    const answers = await Promise.all(
      drives.map(async ({ id, local, endpoint }) => {
        if (local) return id === own || holders.has(chunkId, id) ? id : undefined;
        const answer = await peers.pull(endpoint, chunkId, [endpoint], id, note);
        return answer !== 'no-route' && answer.ok ? answer.driveId : undefined;
      }),
    );
    return [...new Set(answers.filter((id) => id !== undefined))];
  }

  return async (): Promise<void> => {
    let taken = 0;
    let batch: [string, Note][] = [];
    const takeBatch = async () => {
      const results = await inParallel(batch, PARALLEL, ([chunkId, note]) => take(chunkId, note));
      taken += results.filter(Boolean).length;
      batch = [];
    };
    for (const [chunkId, notes] of hub.held) {
      for (const note of notes.filter(({ node }) => hub.fleet.isLost(node))) {
        if (note.isFree) giveUp(chunkId, note);
        else batch.push([chunkId, note]);
      }
      if (batch.length >= BATCH) await takeBatch();
    }
    await takeBatch();
    if (taken > 0) hub.log(`[drive] принято чанков от пропавших узлов: ${taken}`);
  };
}
