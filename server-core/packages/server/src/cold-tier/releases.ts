/** Chunks that the server needs no longer, until every node has been told. */
import { type DriveNodes, NODE_PATIENCE_MS } from '../drive-directory/index.ts';
import type { Services } from '../services.ts';
import type { MediaStore } from '../store/index.ts';

const BATCH = 5000;
const TIMEOUT_MS = 30_000;

interface Batch {
  readonly ids: readonly string[];
  readonly since: number;
  /** The nodes that have answered: the one that was down may be the one that answers for the chunks. */
  readonly told: Set<string>;
}

interface ReleaseNeeds {
  store: MediaStore;
  nodes: DriveNodes;
  /** Also by its former names: chunks are given back under the one that has put them. */
  owners: readonly string[];
  federation: Pick<Services['federation'], 'signFed'>;
  /** Fails while the media index on disk may still name chunks that it names no longer in memory. */
  confirmIndex: () => void;
  /** Which of these chunks a file or a backup needs; undefined while the files' folder seems to be missing. */
  named: (ids: ReadonlySet<string>) => ReadonlySet<string> | undefined;
  /** When the kept backups were made. */
  backupTimes: () => readonly number[];
  /** Another server needs what this one would delete. */
  isDouble: () => Promise<boolean>;
  released: (ids: readonly string[]) => void;
  now: () => number;
}

export function createReleases(needs: ReleaseNeeds) {
  const { store, nodes, owners, federation, confirmIndex, named, backupTimes, isDouble, released, now } =
    needs;
  let unconfirmed: string[] = [];
  let batches: Batch[] = [];

  /** Somebody names these chunks now, or nobody needs them any more. */
  const settled = (ids: Iterable<string>): void => store.unlistChunks('trying', ids);

  function enqueueDelete(ids: Iterable<string>): void {
    store.listChunks('delete', ids);
    settled(ids);
  }

  /** For chunks of a try that failed. They may go only when no file on disk names them. */
  function abandon(ids: readonly string[]): void {
    unconfirmed.push(...ids);
    if (unconfirmed.length === 0) return;
    try {
      confirmIndex();
      enqueueDelete(unconfirmed);
      unconfirmed = [];
    } catch {
      // The next flush tries again.
    }
  }

  /** What nothing names any more is to be deleted; the rest is where it belongs. */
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
    // Where a write failed halfway, a file may have come to need what was given up.
    const needed = named(new Set(waiting));
    store.unlistChunks('delete', needed ?? []);
    const ids = waiting.filter((id) => !needed?.has(id)).slice(0, BATCH);
    return ids.length > 0 ? { ids, since: now(), told: new Set() } : undefined;
  }

  /** Tells the nodes that have not answered yet, but none that is silent today. Gives whether anybody heard. */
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
        // On a full disk this very move makes room. Without the note, a crash leaves a chunk behind at most.
      }
    },

    /** After a crash: chunks that were on their way, and that nothing names, have no other end. */
    clearUp: (): void => clear('trying'),

    /** For chunks whose content has moved on: backups made before now lead to them. */
    retire(ids: readonly string[]): void {
      if (ids.length === 0) return;
      // The clock may have been put back since the last backup.
      const since = Math.max(now(), ...backupTimes());
      store.listChunks('held', ids, since);
      freeHeld();
    },

    get length(): number {
      return store.countChunks('delete');
    },

    /** Gives how many ids were sent for the first time. */
    async flushDeletes(): Promise<number> {
      abandon([]);
      freeHeld();
      if (store.countChunks('delete') === 0 || (await isDouble())) return 0;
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
