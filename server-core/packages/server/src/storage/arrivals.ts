/**
 * Brings files back from the distributed drive. A film can be watched from its beginning while the rest still arrives.
 */
import { renameSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { AppError, BoundedMap, type Owner } from '@tarvesk/basics';
import type { Blobs } from './blobs.ts';
import { blobFile, hasFile, isLocalEntry, type StorageCore } from './core.ts';
import { COLD_CHUNK, type MediaIndexEntry } from './media-index.ts';
import { type MediaReader, openFile, readerOf } from './readers.ts';
import { Slices, sliceLength } from './slices.ts';
import { deleteFile, refusalOf, type Space } from './space.ts';
import { writeWhole } from './uploads.ts';

/** How many parts of one file are fetched at the same time. */
const SLICES_AT_ONCE = 4;
/** Parts that stay in memory, of files that don't fit on the disk. Players read a part in many small pieces. */
const SLICES_KEPT = { max: 32, ttlMs: 60_000 };

/**
 * How much room returning files leave on each disk. Old films that somebody watches must not take the place of the
 * database's backups.
 */
const KEPT_FROM_COPIES = 512 * 1024 * 1024;

/** Resolves when the first part is here. */
type Arrival = (reader: Owner) => Promise<MediaReader>;

export const arrivalOps = (core: StorageCore, space: Space, blobs: Blobs) => {
  /** The files on their way, by id and time. A file may be replaced meanwhile, and both versions be on their way. */
  const arrivals = new Map<string, Arrival>();
  const versionOf = (id: string, { at }: MediaIndexEntry): string => `${id} ${at}`;
  const passed = new BoundedMap<string, Promise<Uint8Array>>({ ...SLICES_KEPT, now: core.now });

  async function fetchSlice(
    id: string,
    entry: MediaIndexEntry,
    index: number,
    reader: Owner,
  ): Promise<Uint8Array> {
    // The entry is read again for each part, since the pack that holds the file may have been replaced.
    const { cold, bytes } = (core.isStill(id, entry) && core.index.get(id)) || entry;
    const slice = cold && (await core.cold?.fetch(cold, index, reader));
    if (slice?.length !== sliceLength(bytes, index))
      throw new AppError('файл с Tarvesk-Drive собрался не целиком');
    return slice;
  }

  /** Reads a file that is larger than the free disk, without storing it. */
  function passThrough(id: string, entry: MediaIndexEntry, reader: Owner): Arrival {
    const { bytes, nonce = '', mime = '' } = entry;
    function sliceAt(index: number): Promise<Uint8Array> {
      const name = `${versionOf(id, entry)} ${index}`;
      const slice = passed.get(name) ?? fetchSlice(id, entry, index, reader);
      // The part is put in anew, so that parts which were read last stay longest.
      passed.set(name, slice);
      slice.catch(() => passed.delete(name));
      return slice;
    }
    async function read(target: Uint8Array, position: number): Promise<number> {
      const index = Math.floor(position / COLD_CHUNK);
      const slice = await sliceAt(index);
      await core.turn(reader);
      const start = position - index * COLD_CHUNK;
      const part = slice.subarray(start, start + target.length);
      target.set(part);
      return part.length;
    }
    return async () => {
      await sliceAt(0);
      return { bytes, nonce, mime, read, close: async () => {} };
    };
  }

  function start(id: string, entry: MediaIndexEntry, reader: Owner): Arrival {
    if (!entry.cold || !core.cold) throw new AppError('файл на Tarvesk-Drive, а сборка не настроена');
    const { bytes, nonce = '', mime = '' } = entry;
    const path = space._pickPath();
    // The file is a copy that may be deleted again at any time, so the storage may go over its limit for it.
    space._evictUntilFits(bytes);
    if (!space.makeRoomOn(path, bytes, KEPT_FROM_COPIES)) return passThrough(id, entry, reader);
    const file = blobs.newIncomingFile(path);
    const slices = new Slices(bytes);

    async function fetchAll(): Promise<void> {
      const target = await open(file, 'wx', 0o600);
      const fetchSome = async (): Promise<void> => {
        for (let index = slices.next(); index !== undefined; index = slices.next()) {
          try {
            const slice = await fetchSlice(id, entry, index, reader);
            await core.turn(reader);
            await writeWhole(target, slice, index * COLD_CHUNK);
            slices.arrived(index);
          } catch (error) {
            slices.fail(error);
          }
        }
      };
      try {
        await Promise.all(Array.from({ length: SLICES_AT_ONCE }, fetchSome));
        if (slices.error) throw slices.error;
        await target.sync();
      } finally {
        await target.close();
      }
    }

    async function store(): Promise<void> {
      space.hold(file, bytes);
      try {
        await fetchAll();
        // The file was deleted or replaced while it was on its way.
        if (!core.isStill(id, entry)) return;
        const { cold } = core.index.get(id) ?? entry;
        core.update(id, { path, local: true, la: core.now(), cold: cold && { ...cold, at: core.now() } });
        renameSync(file, blobFile(id, { path }));
      } catch (error) {
        slices.fail(error);
        throw refusalOf(error);
      } finally {
        space.release(file);
        deleteFile(file);
      }
    }

    // A failure also reaches the readers, through `slices`.
    void store()
      .catch(() => {})
      .finally(() => arrivals.delete(versionOf(id, entry)));
    const arrival: Arrival = async (by) => {
      await slices.some();
      const arrived = blobFile(id, { path });
      const reading = await openFile(file).catch(() => openFile(arrived));
      return readerOf({
        meta: { bytes, nonce, mime },
        file: reading,
        turn: () => core.turn(by),
        growth: slices,
      });
    };
    arrivals.set(versionOf(id, entry), arrival);
    return arrival;
  }

  const openArrival = (id: string, entry: MediaIndexEntry, reader: Owner): Promise<MediaReader> =>
    (arrivals.get(versionOf(id, entry)) ?? start(id, entry, reader))(reader);

  return {
    isLocal(id: string): boolean {
      const entry = core.index.get(id);
      return entry !== undefined && isLocalEntry(entry);
    },

    /** Whether the file is on the disk. The index may not know yet that the copy was deleted. */
    hasLocalFile(id: string): boolean {
      const entry = core.index.get(id);
      return entry !== undefined && hasFile(id, entry);
    },

    /**
     * Opens a file for reading from any position, even while it comes back from the drive. Null when there is no such
     * file. `reader` is the one for whom it is fetched.
     */
    async openBlob(id: string, reader: Owner = ['']): Promise<MediaReader | null> {
      const entry = core.index.get(id);
      if (!entry) return null;
      if (!hasFile(id, entry)) return openArrival(id, entry, reader);
      const { bytes, nonce = '', mime = '' } = entry;
      const file = await openFile(blobFile(id, entry)).catch(() => null);
      if (file) return readerOf({ meta: { bytes, nonce, mime }, file, turn: () => core.turn(reader) });
      // The file may have moved to the distributed drive just now.
      const now = core.index.get(id);
      return now?.cold && core.cold ? openArrival(id, now, reader) : null;
    },
  };
};
