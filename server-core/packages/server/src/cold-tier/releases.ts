/** Chunks that the server needs no longer, until every node has been told. */
import { DRIVE_TARGET } from '@tarvesk/network';
import { isFields, listOf } from '@tarvesk/wire';
import type { DriveNodes } from '../drive-directory/index.ts';
import type { Services } from '../services.ts';
import { NotedIds, type Notes, valueIn } from './notes.ts';

const BATCH = 5000;
const TIMEOUT_MS = 30_000;
/** A node that was silent for so long has left its chunks to others. */
const PATIENCE_MS = 7 * 86_400_000;
const PATH = '/drive/delete';

interface Batch {
  readonly ids: readonly string[];
  readonly since: number;
  /** The nodes that have answered: the one that was down may be the one that answers for the chunks. */
  readonly told: Set<string>;
}

/** A chunk that kept backups may still name. */
interface HeldChunk {
  id: string;
  since: number;
}

interface ReleaseNeeds {
  notes: Notes;
  nodes: DriveNodes;
  owner: string;
  federation: Pick<Services['federation'], 'signFed'>;
  /** Fails while the media index on disk may still name chunks that it names no longer in memory. */
  confirmIndex: () => void;
  /** When the oldest kept backup was made; infinite without any. */
  oldestBackup: () => number;
  released: (ids: readonly string[]) => void;
  now: () => number;
}

export function createReleases(needs: ReleaseNeeds) {
  const { notes, nodes, owner, federation, confirmIndex, oldestBackup, released, now } = needs;
  const queue = new NotedIds(notes, 'cold:delq');
  let held = listOf(valueIn(notes.read('cold:held'))).filter(
    (item): item is HeldChunk => isFields(item) && typeof item.id === 'string',
  );
  let unconfirmed: string[] = [];
  let batches: Batch[] = [];

  const trying = new NotedIds(notes, 'cold:trying');

  /** Somebody names these chunks now, or nobody needs them any more. */
  const settled = (ids: Iterable<string>): void => trying.delete(ids);

  function enqueueDelete(ids: Iterable<string>): void {
    queue.add(ids);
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

  function freeHeld(): void {
    const oldest = oldestBackup();
    const free = held.filter(({ since }) => since < oldest);
    if (free.length === 0) return;
    held = held.filter(({ since }) => since >= oldest);
    enqueueDelete(free.map(({ id }) => id));
    notes.changed('cold:held', () => JSON.stringify(held));
  }

  function nextBatch(): Batch | undefined {
    const sent = new Set(batches.flatMap(({ ids }) => ids));
    const ids: string[] = [];
    for (const id of queue) {
      if (ids.length === BATCH) break;
      if (!sent.has(id)) ids.push(id);
    }
    return ids.length > 0 ? { ids, since: now(), told: new Set() } : undefined;
  }

  /** Tells the nodes that have not answered yet, but none that is silent today. Gives whether anybody heard. */
  async function send({ ids, told }: Batch, silent: Set<string>): Promise<boolean> {
    const open = nodes.fleet.all().filter((endpoint) => !told.has(endpoint) && !silent.has(endpoint));
    const answers = await nodes.chunks.tellAll(open, {
      method: 'POST',
      path: PATH,
      headers: { 'content-type': 'application/json', 'x-drive-owner': owner },
      body: JSON.stringify(federation.signFed(DRIVE_TARGET, PATH, { ids }, owner)),
      timeoutMs: TIMEOUT_MS,
    });
    for (const [endpoint, answer] of answers) (answer ? told : silent).add(endpoint);
    return told.size > 0;
  }

  const isOver = ({ since, told }: Batch): boolean =>
    now() - since > PATIENCE_MS ||
    (told.size > 0 && nodes.requests.inOrder(nodes.fleet.all()).every((endpoint) => told.has(endpoint)));

  return {
    enqueueDelete,
    abandon,
    settled,
    trying: (id: string): void => trying.add([id]),

    /** After a crash: chunks that were on their way, and that nothing names, have no other end. */
    clearUp(named: (ids: ReadonlySet<string>) => ReadonlySet<string>): void {
      const left = new Set(trying);
      if (left.size === 0) return;
      const kept = named(left);
      enqueueDelete([...left].filter((id) => !kept.has(id)));
      settled(kept);
    },

    /** For a chunk whose content has moved on: backups made before now lead to it. */
    retire(id: string): void {
      held.push({ id, since: now() });
      notes.changed('cold:held', () => JSON.stringify(held));
      freeHeld();
    },

    get length(): number {
      return queue.size;
    },

    /** Gives how many ids were sent for the first time. */
    async flushDeletes(): Promise<number> {
      abandon([]);
      freeHeld();
      const fresh = nextBatch();
      const silent = new Set<string>();
      if (fresh) {
        if (await send(fresh, silent)) {
          released(fresh.ids);
          batches.push(fresh);
        }
      }
      for (const batch of batches) if (batch !== fresh) await send(batch, silent);
      for (const batch of batches.filter(isOver)) queue.delete(batch.ids);
      batches = batches.filter((batch) => !isOver(batch));
      return fresh && fresh.told.size > 0 ? fresh.ids.length : 0;
    },
  };
}

export type Releases = ReturnType<typeof createReleases>;
