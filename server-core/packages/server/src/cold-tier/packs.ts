/** Packs small files together into one chunk: thousands of tiny chunks would be a burden for the storage nodes. */

import { AppError, BoundedMap } from '@tarvesk/basics';
import { bytesToHex, concatBytes, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { isAlone } from '../drive-directory/index.ts';
import type { ColdDescriptor, ColdMove, MediaIndexEntry } from '../storage/index.ts';
import type { MediaStore, PackPlace } from '../store/index.ts';
import { assertStored, type Pin, readChunk, type StoredChunk } from './fleet.ts';
import { sealChunk } from './seal.ts';
import type { TierParts } from './types.ts';

const CACHED = 4;
const CACHE_MS = 600_000;

type PackedDescriptor = Extract<ColdDescriptor, { pack: string }>;

interface Member {
  id: string;
  entry: MediaIndexEntry;
  bytes: Uint8Array;
}

const TEXTS = {
  lost: 'пачка не найдена на Tarvesk-Drive',
  foreign: 'пачка не расшифровалась (чужой ключ сервера?)',
};

const packIdOf = (chunkId: string): string => `p${bytesToHex(sha256(utf8(chunkId))).slice(0, 16)}`;

export function createPacks(parts: TierParts & { store: MediaStore }) {
  const { storage, key, chunks, store, disks, releases, now } = parts;
  /** The packs that were read last. Files of one pack are usually read together, so it is fetched only once. */
  const opened = new BoundedMap<string, Promise<Uint8Array>>({ max: CACHED, ttlMs: CACHE_MS, now });

  function openPack({ c, ep }: Pick<PackedDescriptor, 'c' | 'ep'>): Promise<Uint8Array> {
    const plain = opened.get(c.id) ?? readChunk(chunks, key, c, ep, TEXTS);
    opened.set(c.id, plain);
    plain.catch(() => opened.delete(c.id));
    return plain;
  }

  /**
   * Stores a pack of small files on the drive. Throws when the storage nodes don't confirm the pack, and gives its
   * chunk up.
   */
  async function storePack(members: readonly Member[], nameOf: (id: string) => string) {
    const pin = await disks.pickPin();
    const { n, ct } = sealChunk(key, concatBytes(...members.map(({ bytes }) => bytes)));
    const stored = await chunks.putChunk(ct, pin);
    try {
      await assertStored(chunks, [stored], stored.ep, nameOf);
    } catch (error) {
      releases.abandon([stored.id]);
      throw error;
    }
    return { ...stored, n, pin };
  }

  /** Enters a stored pack and its files into the index. Files for which `describe` gives null are left out. */
  function enter(
    members: readonly Member[],
    { id, ep, n, stored, pin }: StoredChunk & { n: string; pin: Pin | null },
    describe: (cold: ColdDescriptor | undefined) => { at: number; leaves: boolean } | null,
  ): ColdMove[] {
    const [pack, c, pinned] = [packIdOf(id), { id, n }, pin?.id ?? null];
    const alone = isAlone({ stored }) && { alone: true };
    const places = new Map<string, PackPlace>();
    const moves: ColdMove[] = [];
    let bytes = 0;
    for (const member of members) {
      const [off, len] = [bytes, member.bytes.length];
      places.set(member.id, [off, len]);
      bytes += len;
      const found = describe(storage.index.get(member.id)?.cold);
      if (!found) continue;
      const cold = { pack, c, off, len, bytes: len, at: found.at, pin: pinned, ep, ...alone };
      moves.push({ id: member.id, entry: member.entry, cold, leaves: found.leaves });
    }
    try {
      const settled = storage.settleCold(moves);
      const isSettled = new Set(settled.map((move) => move.id));
      const live = new Map([...places].filter(([member]) => isSettled.has(member)));
      if (live.size === 0) {
        releases.abandon([id]);
        return [];
      }
      store.putPack({ id: pack, c, ep, pin: pinned, bytes }, live);
      disks.pinAdd(pinned, [id]);
      releases.settled([id]);
      return settled;
    } catch (error) {
      releases.abandon([id]);
      throw error;
    }
  }

  async function readMembers(fileIds: readonly string[]): Promise<Member[]> {
    const members: Member[] = [];
    for (const id of fileIds) {
      const entry = storage.index.get(id);
      if (!entry || entry.cold || !storage.isLocal(id)) continue;
      const reader = await storage.openBlob(id);
      if (!reader) continue;
      try {
        const bytes = new Uint8Array(reader.bytes);
        for (let at = 0; at < bytes.length; ) at += await reader.read(bytes.subarray(at), at);
        members.push({ id, entry, bytes });
      } catch {
        // The file can't be read to its end, so it is left out of the pack.
      } finally {
        await reader.close();
      }
    }
    return members;
  }

  /** Takes a file out of its pack. `release` gets the pack's chunk when this was the last file in it. */
  function packRelease(
    packId: string,
    fileId: string,
    release: (ids: string[]) => void = releases.enqueueDelete,
  ): void {
    const emptied = store.unpack(packId, fileId);
    if (emptied) release([emptied.c.id]);
  }

  return {
    packRelease,

    /** The bytes of a packed file. */
    async fetchPacked(cold: PackedDescriptor): Promise<Uint8Array> {
      const plain = await openPack(cold);
      if (cold.off + cold.len > plain.length) throw new AppError('пачка короче ожидаемого');
      return plain.slice(cold.off, cold.off + cold.len);
    },

    /**
     * Packs small files into one chunk, and returns the files that are in it now. With `stays` their local copies are
     * kept for now.
     */
    async packFiles(fileIds: readonly string[], { stays = false } = {}): Promise<ColdMove[]> {
      const members = await readMembers(fileIds);
      if (members.length === 0) return [];
      const chunk = await storePack(members, (id) => `пачку ${id.slice(0, 12)}…`);
      const leaves = !stays && !isAlone(chunk);
      return enter(members, chunk, (cold) => (cold ? null : { at: now(), leaves }));
    },

    /** Replaces a pack by a new one with only those files that still need it. */
    async repack(packId: string): Promise<boolean> {
      const pack = store.getPack(packId);
      if (!pack) return false;
      const left = store.packedFiles(packId).filter(([id]) => storage.index.get(id)?.cold?.pack === packId);
      if (left.length > 0) {
        const plain = await openPack(pack);
        const members = left.flatMap(([id, [off, len]]) => {
          const entry = storage.index.get(id);
          return entry ? [{ id, entry, bytes: plain.slice(off, off + len) }] : [];
        });
        const chunk = await storePack(members, () => 'новую пачку');
        // If the drive has only one copy of the new pack, the old pack stays. When this disk has all the files too, one
        // copy is enough.
        const isHere = ([id]: readonly [string, unknown]) =>
          storage.index.get(id)?.cold?.alone && storage.hasLocalFile(id);
        if (isAlone(chunk) && !left.every(isHere)) {
          releases.abandon([chunk.id]);
          return false;
        }
        // Files that were deleted or moved elsewhere while the new pack was made are left out.
        enter(members, chunk, (cold) => (cold?.pack === packId ? { at: cold.at, leaves: false } : null));
      }
      store.dropPack(packId);
      releases.retire([pack.c.id]);
      return true;
    },
  };
}

export type Packs = ReturnType<typeof createPacks>;
