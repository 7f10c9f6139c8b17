/** The copies that this node's drives keep for other nodes: taken in, fetched from where they are, and given up. */
import { webEndpoint } from '@tarvesk/network';
import { weightedPick } from '../fleet/pickers.ts';
import { type Note, readNote } from '../inheritance/notes.ts';
import type { HubState } from '../state.ts';
import { type Chunk, checkedChunk, isChunkId } from '../types.ts';
import type { ChunkAccess } from './chunk-access.ts';

const MAX_SOURCES = 8;

/** `bytes` are what a pull has moved. */
export type CopyAnswer =
  { ok: true; driveId: string; bytes?: number } | { ok: false; reason: string; bytes?: number };

export function createReplicas(hub: HubState, access: ChunkAccess) {
  /** `caller` is the network that asks; none for this machine. */
  async function accept(
    chunkId: string,
    bytes: Buffer,
    driveId?: string,
    note?: unknown,
    caller?: string,
  ): Promise<CopyAnswer> {
    if (!isChunkId(chunkId)) return { ok: false, reason: 'bad-id' };
    const chunk = checkedChunk(chunkId, bytes);
    return chunk ? store(chunk, driveId, noteIn(note, chunk.id, caller)) : { ok: false, reason: 'hash' };
  }

  /** Fetches the chunk where it is, so that copies need not pass through their coordinator. */
  async function pull(
    chunkId: string,
    from: readonly unknown[],
    driveId?: string,
    noteText?: unknown,
    caller?: string,
  ): Promise<CopyAnswer> {
    const { peers, publicUrl, workers } = hub;
    if (!isChunkId(chunkId)) return { ok: false, reason: 'no-source' };
    const id = chunkId.toLowerCase();
    const note = noteIn(noteText, id, caller);
    const sources = new Set(from.slice(0, MAX_SOURCES).map((url) => webEndpoint(url)));
    const here = await ownCopy(id, sources.has(webEndpoint(publicUrl)));
    if (here) return { ...(await store(here, driveId, note)), bytes: here.bytes.length };
    // Anybody can have us fetch: without a drive, and once we had the chunk, it would be for nothing.
    if (workers.live().length === 0) return { ok: false, reason: 'no-local-drive' };
    for (const source of sources) {
      if (!source || source === webEndpoint(publicUrl)) continue;
      const chunk = await peers.get(source, id);
      if (chunk) return { ...(await store(chunk, driveId, note)), bytes: chunk.bytes.length };
    }
    return { ok: false, reason: 'no-source' };
  }

  /**
   * Gives up the copy on one drive, or all of this node's. What another coordinator counts on stays, and so does what
   * this node itself answers for.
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
    // The chunk's coordinators sign what they say; anybody else may only have heard of the chunk.
    if (others.length > 0 && !note) return { ok: false };

    const own = catalog.get(id)?.targets ?? [];
    const given = note ? [note.drives[0] ?? driveId?.toLowerCase() ?? ''] : givenUp(id, driveId);
    for (const drive of given) {
      if (own.includes(drive) || others.some(({ drives }) => drives.includes(drive))) continue;
      workers.delete(drive, id);
      holders.remove(id, drive);
    }
    if (note) for (const one of notes) if (!others.includes(one)) shortenNote(id, one.node, given);
    if (!catalog.get(id) && !attribution.has(id) && !attribution.isDamaged) await backstop?.delete(id);
    // It comes back here or to another node, and the coordinator asks once more.
    const isAway = given.some((drive) => !workers.entries.has(drive) && hub.clock.inGrace(drive, Date.now()));
    return isAway ? { ok: false, reason: 'away' } : { ok: true };
  }

  /**
   * The coordinator's note stays while it counts on another drive here, or on one that is away: after a restart only the
   * note knows of it.
   */
  function shortenNote(chunkId: string, node: string, given: readonly string[]): void {
    const { held, workers, fleet } = hub;
    const note = held.of(chunkId).find((one) => one.node === node);
    const drives = note?.drives.filter((drive) => !given.includes(drive)) ?? [];
    const isCountedOn = drives.some((drive) => workers.entries.has(drive)) || fleet.isAnyAwaited(drives);
    if (note && isCountedOn) held.keep(chunkId, { ...note, drives });
    else held.remove(chunkId, node);
  }

  /** Coordinators that sign nothing may name a drive that has never had the copy, because another one here took it. */
  function givenUp(chunkId: string, driveId: string | undefined): string[] {
    const { holders, workers } = hub;
    const confirmed = holders.of(chunkId).map((stay) => stay.driveId);
    const drive = driveId?.toLowerCase();
    if (!drive) return confirmed;
    // One that is here may have had the copy before we were started, and the others theirs for good reason.
    return confirmed.length === 0 || workers.entries.has(drive) ? [drive] : confirmed;
  }

  /** Our own drives are asked only when the coordinator says that one of them has it. */
  function ownCopy(chunkId: string, isNamed: boolean): Promise<Chunk | undefined> {
    if (!isNamed) return Promise.resolve(hub.backstop?.get(chunkId));
    return access.get(chunkId).catch(() => undefined);
  }

  async function store(
    chunk: Chunk,
    driveId: string | undefined,
    note: Note | undefined,
  ): Promise<CopyAnswer> {
    // Without its note anybody could have the copy deleted.
    if (note && !hub.held.hasRoomFor(note)) return { ok: false, reason: 'no-local-drive' };
    const { workers, holders } = hub;
    let taken = driveId?.toLowerCase() ?? '';
    if (!(await workers.put(taken, chunk))) {
      // A drive that has a copy would take it again, and the coordinator count two.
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

  /** Anybody can make up a key and sign notes, which stay on our disk: those of strangers count for their network. */
  function noteIn(text: unknown, chunkId: string, caller: string | undefined): Note | undefined {
    const { fleet, nodeId } = hub;
    const note = readNote(text, 'keep', chunkId);
    if (!note || note.node === nodeId) return undefined;
    return fleet.isMember(note.node) ? note : { ...note, by: caller };
  }

  return { accept, pull, delete: remove };
}
