/** Takes files that other homeservers send before anybody here has asked for them. */
import { createHash, type Hash } from 'node:crypto';
import { AppError, BoundedMap } from '@tarvesk/basics';
import { isFields, listOf, parseJson } from '@tarvesk/wire';
import { foreignId, type Pieces, type StorageManager, serverOwner } from '../storage/index.ts';

/** How long the next piece of a copy may take. After that the copy is given up. */
const IDLE_MS = 3_600_000;
/**
 * How many unfinished copies one homeserver may have here. It sends 50 at once. If it begins more, its own older ones
 * are dropped.
 */
const MAX_COPIES = 100;
const MAX_SERVERS = 1000;
/** How many chats a file may name. Few files are sent to more than one. */
const MAX_CHATS = 20;

export interface ReceiveProgress {
  received: number;
  total: number;
}

interface Copy {
  readonly total: number;
  /** The hash of the pieces so far. Undefined when this server was restarted during the copy. */
  readonly sum: Hash | undefined;
}

interface CopyTags {
  nonce: string;
  rdd: string | null;
  room: string | null;
  /** The two users of a direct chat, with a blank between them. */
  dm: string | null;
  msg: string | null;
  /** The other chats to which the file was sent, as JSON. */
  also: string | null;
  /** The hash of the whole file. Older homeservers don't send it. */
  sha256: string | null;
}

interface ReceiveNeeds {
  storage: StorageManager;
  now: () => number;
}

/** Passes the pieces on, and adds them to the hash. */
async function* summed(pieces: Pieces, sum: Hash | undefined): AsyncGenerator<Uint8Array> {
  for await (const piece of pieces) {
    sum?.update(piece);
    yield piece;
  }
}

/**
 * Receives copies of files from other homeservers. `from` is the homeserver that has signed the request, so that no
 * other can write to its copy.
 */
export function createMediaReceive({ storage, now }: ReceiveNeeds) {
  type Copies = BoundedMap<string, Copy>;
  const servers = new BoundedMap<string, Copies>({ max: MAX_SERVERS, ttlMs: IDLE_MS, now });
  function copiesOf(from: string): Copies {
    const copies: Copies = servers.get(from) ?? new BoundedMap({ max: MAX_COPIES, ttlMs: IDLE_MS, now });
    servers.set(from, copies);
    return copies;
  }

  const progressOf = (from: string, id: string, { total }: Copy): ReceiveProgress => ({
    received: storage.tmpSize(id, serverOwner(from)),
    total,
  });

  function drop(from: string, id: string): void {
    storage.dropUpload(id, serverOwner(from));
    copiesOf(from).delete(id);
  }

  /** Refuses a file that was deleted here. Its sender may not have heard of the deletion yet. */
  function assertNotRemoved(from: string, id: string, tags?: object): void {
    if (!storage.removals.has(foreignId(id, from), tags)) return;
    drop(from, id);
    throw new AppError('Файл удалён', { status: 410 });
  }

  return {
    /** How many bytes have arrived of a file that `origin` sends. */
    recvProgress(id: string, origin: string): ReceiveProgress | undefined {
      const copy = servers.get(origin)?.get(id);
      return copy && progressOf(origin, id, copy);
    },

    /** Begins a copy. True when the file is here already, and its sender only has to name the chat. */
    startCopy(from: string, id: string, total: number): boolean {
      assertNotRemoved(from, id);
      drop(from, id);
      if (storage.has(foreignId(id, from))) return true;
      // If there is no room for the file, it is refused before both homeservers have spent time on it.
      storage.requireRoomAhead(foreignId(id, from), total, from);
      copiesOf(from).set(id, { total, sum: createHash('sha256') });
      return false;
    },

    /** Adds a piece to the copy. `total` is the file's size, or null when it was not sent with this piece. */
    async appendCopy(
      from: string,
      id: string,
      piece: Pieces,
      total: number | null,
    ): Promise<ReceiveProgress> {
      assertNotRemoved(from, id);
      const copies = copiesOf(from);
      const copy = copies.get(id);
      try {
        await storage.appendChunk(id, summed(piece, copy?.sum), serverOwner(from));
      } catch (error) {
        // The unfinished copy is deleted, since it may be what fills the disk. If the sender has begun a new copy by
        // now, that one stays.
        if (copies.get(id) === copy) drop(from, id);
        throw error;
      }
      const begun = copies.get(id);
      // The size that was told when the copy began counts before the one in a piece's header.
      const grown = { total: begun?.total || total || 0, sum: begun?.sum };
      copies.set(id, grown);
      return progressOf(from, id, grown);
    },

    /** Stores the copy as a file. If it is not whole or finds no room, this fails, and the copy is forgotten. */
    async finishCopy(from: string, id: string, { nonce, sha256, dm, also, ...told }: CopyTags) {
      const tags = { ...told, dm: dm?.split(' ') };
      const others = listOf(parseJson(also ?? ''))
        .slice(0, MAX_CHATS)
        .filter(isFields);
      assertNotRemoved(from, id, tags);
      const key = foreignId(id, from);
      const copies = copiesOf(from);
      const { total = 0, sum } = copies.get(id) ?? {};
      copies.delete(id);
      // This server has the file already, so the new copy is dropped. The stored file may have moved to the distributed
      // drive, or a user may have kept it.
      if (storage.has(key)) {
        storage.addChats(key, [tags, ...others]);
        return drop(from, id);
      }
      storage.checkUpload(id, total, serverOwner(from));
      if (sha256 && sum?.digest('hex') !== sha256) {
        drop(from, id);
        throw new AppError('Файл повреждён в пути', { status: 400 });
      }
      await storage.finishUpload(key, id, { nonce, ...tags }, serverOwner(from));
      storage.addChats(key, others);
    },
  };
}
