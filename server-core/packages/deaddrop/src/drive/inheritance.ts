/** Goes on with chunks whose coordinator is gone for good: without this nobody would replace the drives that leave. */
import { inParallel } from '@tarvesk/platform';
import type { ChunkAccess } from './chunk-access.ts';
import type { Note } from './notes.ts';
import { hrwPick } from './pickers.ts';
import type { Replicas } from './replicas.ts';
import type { HubState } from './state.ts';
import type { FleetCandidate } from './types.ts';

const PARALLEL = 4;
/** Gathered before any is taken over, so that a pass over very many notes holds little. */
const BATCH = 500;

export class Inheritance {
  readonly #hub: HubState;
  readonly #access: ChunkAccess;
  readonly #replicas: Replicas;

  constructor(hub: HubState, access: ChunkAccess, replicas: Replicas) {
    this.#hub = hub;
    this.#access = access;
    this.#replicas = replicas;
  }

  async run(): Promise<void> {
    let taken = 0;
    let batch: [string, Note][] = [];
    const takeBatch = async () => {
      const results = await inParallel(batch, PARALLEL, ([chunkId, note]) => this.#take(chunkId, note));
      taken += results.filter(Boolean).length;
      batch = [];
    };
    for (const [chunkId, notes] of this.#hub.held) {
      for (const note of notes) if (this.#replicas.isLost(note.endpoint)) batch.push([chunkId, note]);
      if (batch.length >= BATCH) await takeBatch();
    }
    await takeBatch();
    if (taken > 0) this.#hub.log(`[drive] принято чанков от пропавших узлов: ${taken}`);
  }

  /** All holders that know the same drives choose the same one among them. */
  async #take(chunkId: string, note: Note): Promise<boolean> {
    const { fleet, catalog, attribution, held, workers } = this.#hub;
    const drives = fleet.entries().filter(({ id }) => note.drives.includes(id));
    const [first = ''] = hrwPick(
      chunkId,
      drives.map(({ id }) => id),
      1,
    );
    const own = workers.liveOne(first);
    if (!own) return false;
    if (!catalog.get(chunkId)) {
      const chunk = await this.#access.read(own, chunkId);
      if (!chunk) return false;
      const targets = await this.#holders(chunkId, drives, first);
      catalog.set(chunkId, { size: chunk.bytes.length, targets });
    }
    const size = catalog.get(chunkId)?.size ?? 0;
    for (const owner of note.owners) {
      if (!attribution.isHeldBy(chunkId, owner)) attribution.attribute(chunkId, owner, size);
    }
    await Promise.all([catalog.commit(), attribution.commit()]);
    held.remove(chunkId, note.node);
    return true;
  }

  async #holders(chunkId: string, drives: readonly FleetCandidate[], first: string): Promise<string[]> {
    const { peers, holders } = this.#hub;
    const answers = await Promise.all(
      drives.map(async ({ id, local, endpoint }) => {
        const isHolder = local
          ? id === first || holders.has(chunkId, id)
          : await peers.has(endpoint, chunkId);
        return isHolder ? id : undefined;
      }),
    );
    return answers.filter((id) => id !== undefined);
  }
}
