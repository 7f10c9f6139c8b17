/** Stores, fetches and deletes copies of chunks that other nodes coordinate. */
import { webEndpoint } from '@tarvesk/network';
import { weightedPick } from '../fleet/pickers.ts';
import { type Note, readNote } from '../inheritance/notes.ts';
import type { HubState } from '../state.ts';
import { type Chunk, checkedChunk, isChunkId } from '../types.ts';
import type { ChunkAccess } from './chunk-access.ts';

const MAX_SOURCES = 8;

/** The answer to a node that wants a copy stored here. `bytes` is the size of the chunk that `pull` has fetched. */
export type CopyAnswer =
  { ok: true; driveId: string; bytes?: number } | { ok: false; reason: string; bytes?: number };

export function createReplicas(hub: HubState, access: ChunkAccess) {
  /** Stores a copy that another node sends. */
  async function accept(
    chunkId: string,
    bytes: Buffer,
    driveId?: string,
    note?: unknown,
  ): Promise<CopyAnswer> {
    if (!isChunkId(chunkId)) return { ok: false, reason: 'bad-id' };
    const chunk = checkedChunk(chunkId, bytes);
    return chunk ? store(chunk, driveId, noteIn(note, chunk.id)) : { ok: false, reason: 'hash' };
  }

  /** Fetches a copy from other nodes that have one. So the chunk's coordinator need not send it. */
  async function pull(
    chunkId: string,
    from: readonly unknown[],
    driveId?: string,
    noteText?: unknown,
  ): Promise<CopyAnswer> {
    const { peers, publicUrl, workers } = hub;
    if (!isChunkId(chunkId)) return { ok: false, reason: 'no-source' };
    const id = chunkId.toLowerCase();
    const note = noteIn(noteText, id);
    const sources = new Set(from.slice(0, MAX_SOURCES).map((url) => webEndpoint(url)));
    const here = await ownCopy(id, sources.has(webEndpoint(publicUrl)));
    if (here) return { ...(await store(here, driveId, note)), bytes: here.bytes.length };
    // Without a drive here, the chunk could not be stored. Strangers could make this node fetch chunks for nothing.
    if (workers.live().length === 0) return { ok: false, reason: 'no-source' };
    for (const source of sources) {
      if (!source || source === webEndpoint(publicUrl)) continue;
      const chunk = await peers.get(source, id);
      if (chunk) return { ...(await store(chunk, driveId, note)), bytes: chunk.bytes.length };
    }
    return { ok: false, reason: 'no-source' };
  }

  /**
   * Deletes the copy on one drive, by a coordinator's signed order. An unsigned order comes from a node of another
   * program, and is for all copies that this node has taken. A copy stays if another coordinator counts on it, or if
   * this node itself coordinates the chunk.
   */
  async function remove(
    chunkId: string,
    driveId?: string,
    noteText?: unknown,
  ): Promise<{ ok: boolean; reason?: 'away' }> {
    if (!isChunkId(chunkId)) return { ok: false };
    const id = chunkId.toLowerCase();
    const { held, holders, workers, catalog, attribution, backstop } = hub;
    const note = readNote(noteText, 'delete', id);
    const notes = held.of(id);
    const others = notes.filter((one) => one.node !== note?.node);
    // Coordinators sign their orders. Without a signature anybody who knows the chunk's id could delete it.
    if (others.length > 0 && !note) return { ok: false };

    const own = catalog.get(id)?.targets ?? [];
    const named = driveId?.toLowerCase() ?? '';
    const confirmed = holders.of(id).map((stay) => stay.driveId);
    const given = note ? [note.drives[0] ?? named] : [...new Set([named, ...confirmed])];
    for (const drive of given) {
      if (own.includes(drive) || others.some(({ drives }) => drives.includes(drive))) continue;
      workers.delete(drive, id);
      holders.remove(id, drive);
    }
    if (note) for (const one of notes) if (!others.includes(one)) shortenNote(id, one.node, given);
    if (!catalog.get(id) && !attribution.has(id) && !attribution.isDamaged) await backstop?.delete(id);
    // An absent drive may come back with its copy, here or at another node. So the coordinator is told to ask again.
    const isAway = given.some((drive) => !workers.entries.has(drive) && hub.clock.inGrace(drive, Date.now()));
    return isAway ? { ok: false, reason: 'away' } : { ok: true };
  }

  /**
   * Takes drives out of the note that a coordinator has left for a chunk. The note stays while it names another drive
   * that is here or may come back: after a restart, only the note tells that the coordinator counts on that drive's
   * copy.
   */
  function shortenNote(chunkId: string, node: string, given: readonly string[]): void {
    const { held, workers, fleet } = hub;
    const note = held.of(chunkId).find((one) => one.node === node);
    const drives = note?.drives.filter((drive) => !given.includes(drive)) ?? [];
    const isCountedOn = drives.some((drive) => workers.entries.has(drive)) || fleet.isAnyAwaited(drives);
    if (note && isCountedOn) held.keep(chunkId, { ...note, drives });
    else held.remove(chunkId, node);
  }

  /** Looks for a copy on this node. Its drives are asked only if the coordinator has named this node as a source. */
  function ownCopy(chunkId: string, isNamed: boolean): Promise<Chunk | undefined> {
    if (!isNamed) return Promise.resolve(hub.backstop?.get(chunkId));
    return access.get(chunkId).catch(() => undefined);
  }

  async function store(
    chunk: Chunk,
    driveId: string | undefined,
    note: Note | undefined,
  ): Promise<CopyAnswer> {
    // A copy whose note can't be kept is refused: without the note anybody could delete the copy.
    if (note && !hub.held.hasRoomFor(note)) return { ok: false, reason: 'no-local-drive' };
    const { workers, holders } = hub;
    let taken = driveId?.toLowerCase() ?? '';
    if (!(await workers.put(taken, chunk))) {
      // Drives that have a copy are left out. One of them would confirm it again, and the coordinator would count two
      // copies.
      const free = workers
        .live()
        .filter((entry) => entry.driveId !== taken && !holders.has(chunk.id, entry.driveId));
      const candidates = free.map((entry) => ({
        id: entry.driveId,
        free: entry.capacityBytes - entry.usedBytes,
      }));
      [taken = ''] = weightedPick(chunk.id, candidates, 1);
      if (!(await workers.put(taken, chunk))) return { ok: false, reason: 'no-local-drive' };
    }
    if (note) hub.held.keep(chunk.id, { ...note, drives: [...new Set([...note.drives, taken])] });
    return { ok: true, driveId: taken };
  }

  /** Reads the note that a coordinator sends with a copy. One of this node itself is ignored. */
  function noteIn(text: unknown, chunkId: string): Note | undefined {
    const note = readNote(text, 'keep', chunkId);
    return note?.node === hub.nodeId ? undefined : note;
  }

  return { accept, pull, delete: remove };
}
