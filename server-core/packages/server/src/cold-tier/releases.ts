/** Lists the chunks that the homeserver no longer needs, until every node has been told to delete them. */
import { type DriveNodes, NODE_PATIENCE_MS } from '../drive-directory/index.ts';
import type { Services } from '../services.ts';
import type { MediaStore } from '../store/index.ts';

const BATCH = 5000;
const TIMEOUT_MS = 30_000;

interface Batch {
  readonly ids: readonly string[];
  readonly since: number;
  /** The nodes that have answered. One that was down is told later, since it may be the one with the chunks. */
  readonly told: Set<string>;
}

interface ReleaseNeeds {
  store: MediaStore;
  nodes: DriveNodes;
  /** The homeserver's names, former ones too: a chunk must be given back under the name that uploaded it. */
  owners: readonly string[];
  federation: Pick<Services['federation'], 'signFed'>;
  /** Throws while the media index on disk may still name chunks that it no longer names in memory. */
  confirmIndex: () => void;
  /** Which of these chunks a file or a backup needs; undefined while the files' folder seems to be missing. */
  named: (ids: ReadonlySet<string>) => ReadonlySet<string> | undefined;
  /** When the kept backups were made. */
  backupTimes: () => readonly number[];
  released: (ids: readonly string[]) => void;
  now: () => number;
}

export function createReleases(needs: ReleaseNeeds) {
  const { store, nodes, owners, federation, confirmIndex, named, backupTimes, released, now } = needs;
  let unconfirmed: string[] = [];
  let batches: Batch[] = [];

  /** Takes chunks off the list of uploads: a file names them now, or they are to be deleted. */
  const settled = (ids: Iterable<string>): void => store.unlistChunks('trying', ids);

  function enqueueDelete(ids: Iterable<string>): void {
    store.listChunks('delete', ids);
    settled(ids);
  }

  /** Deletes the chunks of a failed upload, but only once it is sure that the index on disk doesn't name them. */
  function abandon(ids: readonly string[]): void {
    unconfirmed.push(...ids);
    if (unconfirmed.length === 0) return;
    try {
      confirmIndex();
      enqueueDelete(unconfirmed);
      unconfirmed = [];
    } catch {
      // The next `flushDeletes` tries again.
    }
  }

  /** Clears a list: chunks that no file or backup needs are deleted, and the others stay on the nodes. */
  function clear(list: 'held' | 'trying', before?: number): void {
    const listed = new Set(store.listedChunks(list, { before }));
    const needed = listed.size > 0 && named(listed);
    if (!needed) return;
    enqueueDelete([...listed].filter((id) => !needed.has(id)));
    store.unlistChunks(list, listed);
  }
  const freeHeld = () => clear('held', Math.min(Number.MAX_SAFE_INTEGER, ...backupTimes()));

  function nextBatch(): Batch | undefined {
    const sent = new Set(batches.flatMap(({ ids }) => ids));
    const waiting = store.listedChunks('delete', { limit: sent.size + BATCH }).filter((id) => !sent.has(id));
    // After a write that failed halfway, a file may need a chunk that was given up. It is not deleted.
    const needed = named(new Set(waiting));
    store.unlistChunks('delete', needed ?? []);
    const ids = waiting.filter((id) => !needed?.has(id)).slice(0, BATCH);
    return ids.length > 0 ? { ids, since: now(), told: new Set() } : undefined;
  }

  /** Tells the nodes that have not answered yet, without those in `silent`. True once any node has heard it. */
  async function send({ ids, told }: Batch, silent: Set<string>): Promise<boolean> {
    const open = nodes.fleet.all().filter((endpoint) => !told.has(endpoint) && !silent.has(endpoint));
    const order = { path: '/drive/delete', body: { ids }, timeoutMs: TIMEOUT_MS };
    const answers = await Promise.all(
      owners.map((owner) => nodes.chunks.tellAll(open, { ...order, owner }, federation)),
    );
    for (const endpoint of open)
      (answers.every((answer) => answer.get(endpoint)) ? told : silent).add(endpoint);
    return told.size > 0;
  }

  const isOver = ({ since, told }: Batch): boolean =>
    now() - since > NODE_PATIENCE_MS ||
    (told.size > 0 && nodes.requests.inOrder(nodes.fleet.all()).every((endpoint) => told.has(endpoint)));

  return {
    enqueueDelete,
    abandon,
    settled,
    trying(id: string): void {
      try {
        store.listChunks('trying', [id]);
      } catch {
        // On a full disk the move goes on, since it makes room. After a crash a useless chunk may stay on the nodes.
      }
    },

    /** Called at the start: deletes chunks whose upload was interrupted by a crash, and that no file names. */
    clearUp: (): void => clear('trying'),

    /** Deletes chunks that were replaced by others, but only once no backup needs them any more. */
    retire(ids: readonly string[]): void {
      if (ids.length === 0) return;
      // The clock may have been put back since the last backup, whose date then lies in the future.
      const since = Math.max(now(), ...backupTimes());
      store.listChunks('held', ids, since);
      freeHeld();
    },

    get length(): number {
      return store.countChunks('delete');
    },

    /** Tells the nodes which chunks to delete. Returns how many chunks were named to them for the first time. */
    async flushDeletes(): Promise<number> {
      abandon([]);
      freeHeld();
      if (store.countChunks('delete') === 0) return 0;
      const fresh = nextBatch();
      const silent = new Set<string>();
      if (fresh) {
        if (await send(fresh, silent)) {
          released(fresh.ids);
          batches.push(fresh);
        }
      }
      for (const batch of batches) if (batch !== fresh) await send(batch, silent);
      for (const batch of batches.filter(isOver)) store.unlistChunks('delete', batch.ids);
      batches = batches.filter((batch) => !isOver(batch));
      return fresh && fresh.told.size > 0 ? fresh.ids.length : 0;
    },
  };
}

export type Releases = ReturnType<typeof createReleases>;
