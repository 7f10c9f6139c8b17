/** Removes chunks that nobody needs any more, from everywhere this node knows, a few at a time. */
import type { CatalogRecord } from '../records/catalog.ts';
import type { HubState } from '../state.ts';
import type { CopyKeeper } from './copy-keeper.ts';

const PARALLEL = 16;

export class Deletions {
  readonly #hub: HubState;
  readonly #copies: CopyKeeper;
  /** Oldest first. */
  readonly #waiting = new Map<
    string,
    { record: CatalogRecord | undefined; done: PromiseWithResolvers<void> }
  >();
  readonly #running = new Map<string, Promise<void>>();

  constructor(hub: HubState, copies: CopyKeeper) {
    this.#hub = hub;
    this.#copies = copies;
  }

  /** The chunk leaves the catalogue now, and the disks soon. Copies on drives that are away stay there. */
  delete(chunkId: string): void {
    const { catalog } = this.#hub;
    const record = catalog.get(chunkId);
    catalog.delete(chunkId);
    if (!this.#waiting.has(chunkId)) this.#waiting.set(chunkId, { record, done: Promise.withResolvers() });
    this.#startNext();
  }

  /** Who puts the chunk anew waits for this, or the old deletion would take the new copies. */
  of = (chunkId: string): Promise<unknown> | undefined =>
    this.#waiting.get(chunkId)?.done.promise ?? this.#running.get(chunkId);

  #startNext(): void {
    for (const [chunkId, { record, done }] of this.#waiting) {
      if (this.#running.size >= PARALLEL) return;
      if (this.#running.has(chunkId)) continue;
      this.#waiting.delete(chunkId);
      const work = this.#remove(chunkId, record)
        // Only drives that are live now are reached; nobody tries again.
        .catch(() => {})
        .finally(() => {
          this.#running.delete(chunkId);
          done.resolve();
          this.#startNext();
        });
      this.#running.set(chunkId, work);
    }
  }

  async #remove(chunkId: string, record: CatalogRecord | undefined): Promise<void> {
    const { backstop, holders, fleet } = this.#hub;
    await backstop?.delete(chunkId);
    const confirmed = holders.of(chunkId).map(({ driveId }) => driveId);
    const drives = new Set([...confirmed, ...(record?.targets ?? []), ...(record?.gone?.keys() ?? [])]);
    const live = fleet.entries().filter(({ id }) => drives.has(id));
    await Promise.all(live.map((drive) => this.#copies.drop(drive, chunkId)));
  }
}
