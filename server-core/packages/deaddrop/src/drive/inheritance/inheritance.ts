/** Goes on with chunks whose coordinator is gone for good: without this nobody would replace the drives that leave. */
import { inParallel } from '@tarvesk/basics';
import type { ChunkAccess } from '../chunks/chunk-access.ts';
import { hrwPick } from '../fleet/pickers.ts';
import type { HubState } from '../state.ts';
import type { FleetCandidate } from '../types.ts';
import type { Note } from './notes.ts';
import type { OwnersWord } from './owners-word.ts';

const PARALLEL = 4;
/** Gathered before any is taken over, so that a pass over very many notes holds little. */
const BATCH = 500;

export function createInheritance(hub: HubState, access: ChunkAccess, { giveUp }: OwnersWord) {
  /**
   * All holders that know the same drives put them into the same order. The first takes the chunk over after a day, and each
   * next one after another: who says that he keeps a chunk may do nothing for it.
   */
  async function take(chunkId: string, note: Note): Promise<boolean> {
    const { fleet, catalog, attribution, held, shares, workers } = hub;
    const drives = fleet.entries().filter(({ id }) => note.drives.includes(id));
    const ids = drives.map(({ id }) => id);
    const order = hrwPick(chunkId, ids, ids.length);
    const place = order.findIndex(workers.liveOne);
    const own = workers.liveOne(order[place] ?? '');
    if (!own || !hub.fleet.isLost(note.node, place + 1)) return false;

    const known = catalog.get(chunkId);
    // Anybody can make up nodes that leave chunks: they take up room like those that are put here.
    const from = note.by ?? note.node;
    // A large node that is gone may have had more owners than strangers bring in days.
    const isWelcome = (owner: string) => attribution.isOwner(owner) || shares.mayBringOwner(note.by);
    if (!(known || shares.mayBringAnother(from)) || !note.owners.every(isWelcome)) return false;

    const size = known?.size ?? (await access.read(own, chunkId).catch(() => undefined))?.bytes.length;
    if (size === undefined) return false;
    for (const owner of note.owners) {
      // Counted for its owner at the first of them only.
      if (!attribution.isHeldBy(chunkId, owner))
        attribution.attribute(chunkId, owner, place === 0 ? size : 0);
    }
    if (!known) {
      const targets = await holdersAmong(chunkId, drives, own.driveId);
      catalog.set(chunkId, { size, targets, from });
    }
    await Promise.all([catalog.commit(), attribution.commit()]);
    held.remove(chunkId, note.node);
    return true;
  }

  /**
   * The other holders are asked to store their copy once more, from where it is: that checks it, and they learn who
   * counts on it now. Else another node could have it deleted.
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
