/** Media that other homeservers send ahead of need, piece by piece. */
import { createHash, type Hash } from 'node:crypto';
import { AppError, BoundedMap } from '@tarvesk/basics';
import { isFields, listOf, parseJson } from '@tarvesk/wire';
import { foreignId, type Pieces, type StorageManager, serverOwner } from '../storage/index.ts';

/** A copy without a new piece for so long has ended unfinished. */
const IDLE_MS = 3_600_000;
/** Of one server, which sends 50 at once: whoever begins more pushes out only his own. */
const MAX_COPIES = 100;
const MAX_SERVERS = 1000;
/** Few files are sent to several chats. */
const MAX_CHATS = 20;

export interface ReceiveProgress {
  received: number;
  total: number;
}

interface Copy {
  readonly total: number;
  /** Of all its pieces. Missing when this server has not seen its beginning since it was started. */
  readonly sum: Hash | undefined;
}

interface CopyTags {
  nonce: string;
  rdd: string | null;
  room: string | null;
  /** The two users of a direct chat, with a blank between them. */
  dm: string | null;
  msg: string | null;
  /** Its other chats, as JSON. */
  also: string | null;
  /** Older homeservers don't tell it. */
  sha256: string | null;
}

interface ReceiveNeeds {
  storage: StorageManager;
  now: () => number;
}

/** The same pieces. */
async function* summed(pieces: Pieces, sum: Hash | undefined): AsyncGenerator<Uint8Array> {
  for await (const piece of pieces) {
    sum?.update(piece);
    yield piece;
  }
}

/** `from` is the homeserver that signed: nobody else can write to its copy. */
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

  /** Its sender may hear of the deletion later than this server. */
  function assertNotRemoved(from: string, id: string, tags?: object): void {
    if (!storage.removals.has(foreignId(id, from), tags)) return;
    drop(from, id);
    throw new AppError('Файл удалён', { status: 410 });
  }

  return {
    /** How much of a file is here that `origin` sends. */
    recvProgress(id: string, origin: string): ReceiveProgress | undefined {
      const copy = servers.get(origin)?.get(id);
      return copy && progressOf(origin, id, copy);
    },

    /** True when the file is here already, and only its chat is yet to be told. */
    startCopy(from: string, id: string, total: number): boolean {
      assertNotRemoved(from, id);
      drop(from, id);
      if (storage.has(foreignId(id, from))) return true;
      // Known now, the refusal saves both sides the whole transfer.
      storage.requireRoomAhead(foreignId(id, from), total, from);
      copiesOf(from).set(id, { total, sum: createHash('sha256') });
      return false;
    },

    /** A `total` of null was not sent with this piece. */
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
        // What is here may be what fills the disk. Its sender may have begun again long before this piece broke off.
        if (copies.get(id) === copy) drop(from, id);
        throw error;
      }
      const begun = copies.get(id);
      // What was signed at the beginning counts before what stands beside a piece.
      const grown = { total: begun?.total || total || 0, sum: begun?.sum };
      copies.set(id, grown);
      return progressOf(from, id, grown);
    },

    /** Stores the copy as the blob. Fails, and forgets the copy, when it is not whole or finds no room. */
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
      // The blob that is here already may have moved to the drive, or been kept by somebody.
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
