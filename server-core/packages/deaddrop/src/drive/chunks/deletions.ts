/** Removes chunks that nobody needs any more, from everywhere this node knows, a few at a time. */
import type { HubState } from '../state.ts';
import type { CopyKeeper } from './copy-keeper.ts';

const PARALLEL = 16;

type Needs = Pick<HubState, 'catalog' | 'clock' | 'backstop' | 'holders' | 'fleet'>;

export class Deletions {
  readonly #hub: Needs;
  readonly #copies: CopyKeeper;
  /** Oldest first. */
  readonly #waiting = new Map<string, PromiseWithResolvers<void>>();
  readonly #running = new Map<string, Promise<void>>();
  /** All drives that are here were told. The catalogue forgets them at the next look: by then the drives have heard it. */
  #told = new Set<string>();

  constructor(hub: Needs, copies: CopyKeeper) {
    this.#hub = hub;
    this.#copies = copies;
  }

  /** The chunk counts no more from now on, and leaves the disks soon. */
  delete(chunkId: string): void {
    this.#hub.catalog.leave(chunkId);
    this.#told.delete(chunkId);
    if (!this.#waiting.has(chunkId)) this.#waiting.set(chunkId, Promise.withResolvers());
    this.#startNext();
  }

  /** Who puts the chunk anew waits for this, or the old deletion would take the new copies. */
  async endOf(chunkId: string): Promise<void> {
    await (this.#waiting.get(chunkId)?.promise ?? this.#running.get(chunkId));
    this.#hub.catalog.forget(chunkId);
  }

  /** Goes on with what a restart has cut off, and with drives that were away for a moment. Longer ones keep their copies. */
  look(): void {
    const { catalog } = this.#hub;
    const told = this.#told;
    this.#told = new Set();
    for (const chunkId of catalog.leaving.keys()) {
      if (told.has(chunkId)) catalog.forget(chunkId);
      else if (!this.#running.has(chunkId) && !this.#isAwaited(chunkId)) this.delete(chunkId);
    }
    catalog.commitSoon();
  }

  #startNext(): void {
    for (const [chunkId, { resolve }] of this.#waiting) {
      if (this.#running.size >= PARALLEL) return;
      if (this.#running.has(chunkId)) continue;
      this.#waiting.delete(chunkId);
      const work = this.#remove(chunkId)
        // It is still in the catalogue, and comes up again.
        .catch(() => {})
        .finally(() => {
          this.#running.delete(chunkId);
          resolve();
          this.#startNext();
        });
      this.#running.set(chunkId, work);
    }
  }

  async #remove(chunkId: string): Promise<void> {
    const { backstop, fleet } = this.#hub;
    const isGone = (await backstop?.delete(chunkId)) ?? true;
    const drives = this.#drivesOf(chunkId);
    const live = fleet.entries().filter(({ id }) => drives.has(id));
    const isAwaited = this.#isAwaited(chunkId);
    await Promise.all(live.map((drive) => this.#copies.drop(drive, chunkId)));
    if (isGone && !isAwaited) this.#told.add(chunkId);
  }

  #drivesOf(chunkId: string): Set<string> {
    const { holders, catalog } = this.#hub;
    const { targets = [], gone } = catalog.leaving.get(chunkId) ?? {};
    return new Set([
      ...holders.of(chunkId).map(({ driveId }) => driveId),
      ...targets,
      ...(gone?.keys() ?? []),
    ]);
  }

  #isAwaited(chunkId: string): boolean {
    const { fleet, clock } = this.#hub;
    const now = Date.now();
    return [...this.#drivesOf(chunkId)].some((id) => !fleet.isPresent(id) && clock.inGrace(id, now));
  }
}
