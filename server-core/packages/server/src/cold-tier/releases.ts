/** Lists the chunks that the homeserver no longer needs, until every node has been told to delete them. */
import { type DriveNodes, NODE_PATIENCE_MS } from '../drive-directory/index.ts';
import type { Services } from '../services.ts';
import type { MediaStore } from '../store/index.ts';

const BATCH = 5000;
const TIMEOUT_MS = 30_000;

interface Batch {
  readonly ids: readonly string[];
  readonly since: number;
  /**
   * The nodes that have confirmed the order to delete. A node that was down gets the order later, since it may have the
   * chunks.
   */
  readonly told: Set<string>;
}

interface ReleaseNeeds {
  store: MediaStore;
  nodes: DriveNodes;
  /**
   * The names under which this homeserver has uploaded chunks, former ones too. Nodes delete a chunk only for the name
   * that has uploaded it.
   */
  owners: readonly string[];
  federation: Pick<Services['federation'], 'signFed'>;
  /** Throws if the media index on disk may still name chunks that the index in memory has dropped. */
  confirmIndex: () => void;
  /**
   * Which of these chunks a media file or a backup needs. Undefined when the folder of media files seems to be missing.
   */
  named: (ids: ReadonlySet<string>) => ReadonlySet<string> | undefined;
  /** When those backups of the database were made that still exist. */
  backupTimes: () => readonly number[];
  released: (ids: readonly string[]) => void;
  now: () => number;
}

export function createReleases(needs: ReleaseNeeds) {
  const { store, nodes, owners, federation, confirmIndex, named, backupTimes, released, now } = needs;
  let unconfirmed: string[] = [];
  let batches: Batch[] = [];

  /** Takes chunks off the list of unfinished uploads: a file uses them now, or they are about to be deleted. */
  const settled = (ids: Iterable<string>): void => store.unlistChunks('trying', ids);

  function enqueueDelete(ids: Iterable<string>): void {
    store.listChunks('delete', ids);
    settled(ids);
  }

  /** Deletes the chunks of a failed upload once the media index on disk certainly doesn't name them. */
  function abandon(ids: readonly string[]): void {
    unconfirmed.push(...ids);
    if (unconfirmed.length === 0) return;
    try {
      confirmIndex();
      enqueueDelete(unconfirmed);
      unconfirmed = [];
    } catch {
      // The chunks stay in `unconfirmed`, and the next `flushDeletes` tries again.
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
    // If the media index could not be written completely, a file may still need one of these chunks. A chunk that a
    // file needs is not deleted.
    const needed = named(new Set(waiting));
    store.unlistChunks('delete', needed ?? []);
    const ids = waiting.filter((id) => !needed?.has(id)).slice(0, BATCH);
    return ids.length > 0 ? { ids, since: now(), told: new Set() } : undefined;
  }

  /**
   * Tells nodes to delete a batch of chunks, without the nodes that have confirmed it or are in `silent`. True once any
   * node has confirmed it.
   */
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
        // The disk is too full to note the upload. The file is moved all the same, since that makes room. After a crash
        // the chunk may stay on the nodes, although no file needs it.
      }
    },

    /** Called at the start: deletes chunks whose upload was interrupted by a crash, and that no file names. */
    clearUp: (): void => clear('trying'),

    /** Deletes chunks that were replaced by others, but only once no backup needs them any more. */
    retire(ids: readonly string[]): void {
      if (ids.length === 0) return;
      // If the clock was set back, the last backup has a date in the future. That backup needs the chunks too.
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
