/** Files on their way back from the drive fleet. Whoever reads one need not wait until all of it is here. */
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

/** Fetched at once for one file. */
const SLICES_AT_ONCE = 4;
/** Of files that only pass through: readers ask for small neighbouring parts, several at once. */
const SLICES_KEPT = { max: 32, ttlMs: 60_000 };

/** On every disk: old films that somebody looks at must not end the snapshots of the database. */
const KEPT_FROM_COPIES = 512 * 1024 * 1024;

/** Resolves when there is something to read. */
type Arrival = (reader: Owner) => Promise<MediaReader>;

export const arrivalOps = (core: StorageCore, space: Space, blobs: Blobs) => {
  /** By the version of the file. */
  const arrivals = new Map<string, Arrival>();
  const versionOf = (id: string, { at }: MediaIndexEntry): string => `${id} ${at}`;
  const passed = new BoundedMap<string, Promise<Uint8Array>>({ ...SLICES_KEPT, now: core.now });

  async function fetchSlice(
    id: string,
    entry: MediaIndexEntry,
    index: number,
    reader: Owner,
  ): Promise<Uint8Array> {
    // Asked anew each time: a pack may have been made again since.
    const { cold, bytes } = (core.isStill(id, entry) && core.index.get(id)) || entry;
    const slice = cold && (await core.cold?.fetch(cold, index, reader));
    if (slice?.length !== sliceLength(bytes, index))
      throw new AppError('файл с Tarvesk-Drive собрался не целиком');
    return slice;
  }

  /** For a file that is larger than the free disk. */
  function passThrough(id: string, entry: MediaIndexEntry, reader: Owner): Arrival {
    const { bytes, nonce = '', mime = '' } = entry;
    function sliceAt(index: number): Promise<Uint8Array> {
      const name = `${versionOf(id, entry)} ${index}`;
      const slice = passed.get(name) ?? fetchSlice(id, entry, index, reader);
      // Whoever was asked for last stays longest.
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
    // A cache that the drive tier drops again: it is written even when the storage stays over its limit.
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
        // Deleted or replaced meanwhile: the fetched bytes belong to nothing.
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

    // Of a failure every reader learns from the slices.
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

    /** Looks at the disk: a cached copy may be gone although the index doesn't know it yet. */
    hasLocalFile(id: string): boolean {
      const entry = core.index.get(id);
      return entry !== undefined && hasFile(id, entry);
    },

    /**
     * For reading a blob of any size from any position; null when nobody has the file any more. `reader` names who pays for the
     * way back from the drive.
     */
    async openBlob(id: string, reader: Owner = ['']): Promise<MediaReader | null> {
      const entry = core.index.get(id);
      if (!entry) return null;
      if (!hasFile(id, entry)) return openArrival(id, entry, reader);
      const { bytes, nonce = '', mime = '' } = entry;
      const file = await openFile(blobFile(id, entry)).catch(() => null);
      if (file) return readerOf({ meta: { bytes, nonce, mime }, file, turn: () => core.turn(reader) });
      // It may have moved to the drive just now.
      const now = core.index.get(id);
      return now?.cold && core.cold ? openArrival(id, now, reader) : null;
    },
  };
};
