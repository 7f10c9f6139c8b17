/** Media that other homeservers send ahead of need, piece by piece. */
import { BoundedMap } from '@tarvesk/platform';
import type { Pieces, StorageManager } from '../storage/index.ts';

/** A copy without a new piece for so long has ended unfinished. */
const IDLE_MS = 3_600_000;
const MAX_COPIES = 10_000;

export interface ReceiveProgress {
  received: number;
  total: number;
}

interface CopyTags {
  nonce: string;
  rdd: string | null;
  room: string | null;
  /** The two users of a direct chat, with a blank between them. */
  dm: string | null;
}

/** `from` is the homeserver that signed: nobody else can write to its copy. */
export interface MediaReceive {
  /** What is on its way here, by media id. */
  recvProgress(id: string): ReceiveProgress | undefined;
  startCopy(from: string, id: string, total: number): void;
  /** A `total` of null was not sent with this piece. */
  appendCopy(from: string, id: string, piece: Pieces, total: number | null): Promise<ReceiveProgress>;
  /** Stores the copy as the blob. Fails, and forgets the copy, when it is not whole or finds no room. */
  finishCopy(from: string, id: string, tags: CopyTags): Promise<void>;
}

interface ReceiveNeeds {
  storage: Pick<
    StorageManager,
    'has' | 'tmpSize' | 'appendChunk' | 'abortUpload' | 'checkUpload' | 'finishUpload' | 'requireRoomAhead'
  >;
  now: () => number;
}

export function createMediaReceive({ storage, now }: ReceiveNeeds): MediaReceive {
  const copies = new BoundedMap<string, ReceiveProgress>({ max: MAX_COPIES, ttlMs: IDLE_MS, now });
  const owner = (from: string): string => `server ${from}`;

  return {
    recvProgress: (id) => copies.get(id),

    startCopy(from, id, total) {
      storage.abortUpload(id, owner(from));
      copies.delete(id);
      // Known now, the refusal saves both sides the whole transfer.
      storage.requireRoomAhead(total);
      copies.set(id, { received: 0, total });
    },

    async appendCopy(from, id, piece, total) {
      const copy = copies.get(id);
      try {
        await storage.appendChunk(id, piece, owner(from));
      } catch (error) {
        // What is here may be what fills the disk. Its sender may have begun again long before this piece broke off.
        if (copies.get(id) === copy) {
          storage.abortUpload(id, owner(from));
          copies.delete(id);
        }
        throw error;
      }
      const progress = {
        received: storage.tmpSize(id, owner(from)),
        total: total ?? copies.get(id)?.total ?? 0,
      };
      copies.set(id, progress);
      return progress;
    },

    async finishCopy(from, id, { nonce, rdd, room, dm }) {
      const total = copies.get(id)?.total ?? 0;
      copies.delete(id);
      // The blob that is here already may have moved to the drive, or been kept by somebody.
      if (storage.has(id)) return storage.abortUpload(id, owner(from));
      storage.checkUpload(id, total, owner(from));
      await storage.finishUpload(id, id, { nonce, rdd, room, dm: dm?.split(' ') }, owner(from));
    },
  };
}
