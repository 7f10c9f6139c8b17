/** Finds chunks on this node: in its own folder, or on the drives that are connected to it. */
import { AppError, firstOf } from '@tarvesk/basics';
import type { HubState } from '../state.ts';
import { type Chunk, checkedChunk, isChunkId } from '../types.ts';
import { READ_AT_ONCE } from '../workers/connection.ts';
import type { WorkerEntry } from '../workers/workers.ts';

/** Raised when a drive that may have the chunk didn't answer. The caller must not take the chunk for lost. */
const noAnswer = () => new AppError('no-answer', { status: 503 });

export type ChunkAccess = ReturnType<typeof createChunkAccess>;

export function createChunkAccess(hub: HubState) {
  /**
   * Reads a chunk. Undefined when no drive here has it; throws when one that may have it didn't answer. Before it asks
   * all drives, it waits for `turn`: there may be hundreds, and strangers can ask for chunks that don't exist.
   */
  async function get(chunkId: string, turn = async () => {}): Promise<Chunk | undefined> {
    if (!isChunkId(chunkId)) return undefined;
    const id = chunkId.toLowerCase();
    const stored = await hub.backstop?.get(id);
    if (stored) return stored;
    const holders = holdersOf(id);
    let found: Chunk | undefined;
    let isUnsure = false;
    async function readFrom(entry: WorkerEntry): Promise<Chunk | undefined> {
      const askedAt = performance.now();
      async function readNow(): Promise<Chunk | undefined> {
        // The drive's turn came so late that the caller has given up.
        if (performance.now() - askedAt > hub.timing.REQ_TIMEOUT) throw noAnswer();
        found ??= await read(entry, id);
        return found;
      }
      const size = hub.catalog.get(id)?.size || READ_AT_ONCE;
      return entry.connection.readInTurn([], readNow, size).catch(() => {
        isUnsure = true;
        return undefined;
      });
    }
    found = await firstOf(holders, hub.timing.NEXT_HOLDER_MS, readFrom);
    if (!found) {
      await turn();
      found = await search(id, holders, readFrom);
    }
    if (!found && (isUnsure || isAwaited(id))) throw noAnswer();
    return found;
  }

  /** Whether a chunk is here, without reading it. Drives that have confirmed it count while they stay connected. */
  async function have(chunkId: string): Promise<boolean> {
    if (!isChunkId(chunkId)) return false;
    const id = chunkId.toLowerCase();
    const { backstop, holders, workers } = hub;
    if (backstop?.has(id) || holders.of(id).length > 0) return true;
    const asked = workers.live().map((entry) => ifHeld(entry, id));
    if (await firstTrue(asked)) return true;
    if ((await Promise.all(asked)).includes(undefined) || isAwaited(id)) throw noAnswer();
    return false;
  }

  /** How many copies of a chunk this node knows of, including those on other nodes' drives. */
  function copies(chunkId: string): number {
    const id = chunkId.toLowerCase();
    const { backstop, holders, catalog, fleet } = hub;
    const here = holders.of(id).map(({ driveId }) => driveId);
    const drives = new Set([...here, ...(catalog.get(id)?.targets.filter(fleet.isPresent) ?? [])]);
    return drives.size + (isChunkId(id) && backstop?.has(id) ? 1 : 0);
  }

  /** Asks drives for the hash of a part of the chunk. Returns the first answer, without checking it. */
  async function audit(
    chunkId: string,
    offset: number,
    len: number,
  ): Promise<{ driveId: string; hash: unknown } | undefined> {
    const { workers, timing } = hub;
    const known = holdersOf(chunkId);
    const holders = known.length > 0 ? known : workers.live();
    return firstOf(holders, timing.NEXT_HOLDER_MS, async (entry) => {
      const frame = { t: 'audit', id: chunkId, offset, len };
      const answer = await workers.request(entry, frame, timing.REQ_TIMEOUT);
      return answer?.hash ? { driveId: entry.driveId, hash: answer.hash } : undefined;
    });
  }

  /** Reads the copy on one drive; throws without an answer. A damaged copy no longer counts: healing makes another. */
  async function read(
    entry: WorkerEntry,
    chunkId: string,
    timeoutMs = hub.timing.REQ_TIMEOUT,
  ): Promise<Chunk | undefined> {
    const answer = await hub.workers.request(entry, { t: 'get', id: chunkId }, timeoutMs);
    if (!answer) throw noAnswer();
    const data = typeof answer.data === 'string' ? answer.data : '';
    const chunk = checkedChunk(chunkId, Buffer.from(data, 'base64'));
    if (!chunk) lost(entry.driveId, chunkId, data ? 'испорчена' : 'пропала');
    return chunk;
  }

  /** Whether a drive says that it has the chunk; undefined when it did not answer. */
  async function ifHeld(entry: WorkerEntry, chunkId: string): Promise<boolean | undefined> {
    const { workers, timing } = hub;
    const answer = await workers.request(entry, { t: 'have', id: chunkId }, timing.HAVE_TIMEOUT);
    return answer && answer.has === true;
  }

  /** Whether a drive with the chunk is away and may come back. After a restart of the node, all drives are away. */
  function isAwaited(chunkId: string): boolean {
    const { catalog, held, fleet } = hub;
    const noted = held.of(chunkId).flatMap(({ drives }) => drives);
    return fleet.isAnyAwaited([...(catalog.get(chunkId)?.targets ?? []), ...noted]);
  }

  function holdersOf(chunkId: string): WorkerEntry[] {
    const { holders, catalog, workers } = hub;
    const ids = new Set(holders.of(chunkId).map(({ driveId }) => driveId));
    // After a restart only the catalogue knows which drives have the chunk.
    for (const id of catalog.get(chunkId)?.targets ?? []) ids.add(id);
    return [...ids].map(workers.liveOne).filter((entry) => entry !== undefined);
  }

  /** Asks all other drives at once whether they have the chunk, and reads it from one that does. */
  async function search(
    chunkId: string,
    known: readonly WorkerEntry[],
    readFrom: (entry: WorkerEntry) => Promise<Chunk | undefined>,
  ): Promise<Chunk | undefined> {
    let asked = hub.workers
      .live()
      .filter((entry) => !known.includes(entry))
      .map((entry) => ({ entry, held: ifHeld(entry, chunkId) }));
    for (;;) {
      const holder = await firstTrue(asked.map(async (one) => ((await one.held) ? one : undefined)));
      if (!holder) break;
      const chunk = await readFrom(holder.entry);
      if (chunk) return chunk;
      asked = asked.filter((one) => one !== holder);
    }
    if ((await Promise.all(asked.map(({ held }) => held))).includes(undefined)) throw noAnswer();
    return undefined;
  }

  function lost(driveId: string, chunkId: string, what: string): void {
    const { holders, catalog, log } = hub;
    log(`[drive] копия ${chunkId.slice(0, 12)}… на ${driveId.slice(0, 12)}… ${what}`);
    holders.remove(chunkId, driveId);
    const record = catalog.get(chunkId);
    if (!record?.targets.includes(driveId)) return;
    catalog.set(chunkId, { ...record, targets: record.targets.filter((id) => id !== driveId) });
    catalog.commitSoon();
  }

  return { get, have, copies, audit, read };
}

/** The first answer that is not false or undefined. Undefined when there is none. */
function firstTrue<T>(answers: readonly Promise<T>[]): Promise<T | undefined> {
  return Promise.any(
    answers.map(async (answer) => {
      const value = await answer;
      if (!value) throw new Error('no');
      return value;
    }),
  ).catch(() => undefined);
}
