/** Uploads in parts, put together on disk: memory does not grow with the file. */
import { constants, readdirSync, renameSync, statSync } from 'node:fs';
import { copyFile, type FileHandle, open, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { AppError } from '@tarvesk/platform';
import type { Blobs, MediaMeta } from './blobs.ts';
import { incomingFolder, type StorageCore } from './core.ts';
import { deleteFile, refusalOf, type Space, tooLarge } from './space.ts';
import { WrittenSpans } from './written-spans.ts';

const DAY_MS = 24 * 3_600_000;

export type Pieces = Iterable<Uint8Array> | AsyncIterable<Uint8Array>;

interface Upload {
  readonly file: string;
  readonly written: WrittenSpans;
  /** What was appended last: the next part goes behind it. */
  lastAppend: Promise<unknown>;
}

const PART_RE = /^(?:[0-9a-f]{32}-)?[0-9a-f]+\.part$/i;

const noData = (cause?: unknown) => new AppError('Нет данных загрузки', { cause });

const hashOf = (text: string): string => bytesToHex(sha256(utf8(text)));

/** An owner's uploads have names of their own, so that nobody else can write to, finish or drop them. */
function partName(uploadId: string, owner: string): string {
  const hex = uploadId.replace(/[-_]/g, '');
  const name = /^[0-9a-f]{1,128}$/i.test(hex) ? hex : hashOf(uploadId);
  return owner ? `${hashOf(owner).slice(0, 32)}-${name}.part` : `${name}.part`;
}

export async function writeWhole(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  for (let done = 0; done < bytes.length; ) {
    const { bytesWritten } = await file.write(bytes, done, bytes.length - done, position + done);
    done += bytesWritten;
  }
}

export const uploadOps = (core: StorageCore, space: Space, blobs: Blobs) => {
  const uploads = new Map<string, Upload>();

  const partFolder = (): string => incomingFolder(core.paths[0] ?? '');
  const partFile = (uploadId: string, owner: string): string => join(partFolder(), partName(uploadId, owner));
  const sizeOf = (file: string): number => statSync(file, { throwIfNoEntry: false })?.size ?? 0;

  function uploadAt(file: string): Upload {
    const known = uploads.get(file);
    if (known) return known;
    const upload: Upload = { file, written: new WrittenSpans(), lastAppend: Promise.resolve() };
    uploads.set(file, upload);
    return upload;
  }

  function drop(file: string): void {
    uploads.delete(file);
    space.release(file);
    deleteFile(file);
  }

  async function write(upload: Upload, offset: number, pieces: Pieces): Promise<void> {
    const part = await open(upload.file, constants.O_WRONLY | constants.O_CREAT, 0o600);
    let end = offset;
    try {
      for await (const piece of pieces) {
        await core.turn();
        // Finished or dropped meanwhile: the file belongs to a blob now, or to nobody.
        if (uploads.get(upload.file) !== upload) throw noData();
        space.reserve(upload.file, piece.length, end + piece.length);
        await writeWhole(part, piece, end);
        end += piece.length;
      }
      upload.written.add(offset, end);
    } catch (error) {
      if (uploads.get(upload.file) === upload && sizeOf(upload.file) === 0) drop(upload.file);
      throw refusalOf(error);
    } finally {
      await part.close();
    }
  }

  async function append(upload: Upload, pieces: Pieces): Promise<void> {
    const end = sizeOf(upload.file);
    try {
      await write(upload, end, pieces);
    } catch (error) {
      // Half a part at the end would shift everything that is appended after it.
      if (uploads.get(upload.file) === upload) {
        if (end === 0) drop(upload.file);
        else await truncate(upload.file, end);
      }
      throw error;
    }
  }

  /** The folder chosen for a file may be on another disk. */
  async function move(file: string, target: string): Promise<void> {
    try {
      renameSync(file, target);
    } catch {
      await copyFile(file, target);
      deleteFile(file);
    }
    const moved = await open(target, 'r+');
    try {
      await moved.sync();
    } finally {
      await moved.close();
    }
  }

  return {
    appendChunk(uploadId: string, pieces: Pieces, owner = ''): Promise<void> {
      const upload = uploadAt(partFile(uploadId, owner));
      const appended = upload.lastAppend.then(() => append(upload, pieces));
      upload.lastAppend = appended.catch(() => {});
      return appended;
    },

    /** Parts may come in any order and at once, each as it arrives. */
    async writeChunkAt(uploadId: string, offset: number, pieces: Pieces, owner = ''): Promise<void> {
      if (!(offset >= 0)) throw new AppError('Недопустимое смещение', { status: 400 });
      if (offset >= core.maxBytes) throw tooLarge();
      return write(uploadAt(partFile(uploadId, owner)), Math.trunc(offset), pieces);
    },

    tmpSize: (uploadId: string, owner = ''): number => sizeOf(partFile(uploadId, owner)),

    abortUpload(uploadId: string, owner = ''): void {
      drop(partFile(uploadId, owner));
    },

    /** Drops an upload that is not whole. A `size` of 0 stands for one that its sender did not tell. */
    checkUpload(uploadId: string, size: number, owner = ''): void {
      const file = partFile(uploadId, owner);
      const length = sizeOf(file);
      const expected = size > 0 ? size : length;
      const written = uploads.get(file)?.written.bytes ?? length;
      if (length === expected && written === length) return;
      drop(file);
      const collected = length === expected ? written : length;
      throw new AppError(`Собрано ${collected} байт из ${expected}`, { status: 400 });
    },

    /** The upload is gone afterwards, whether or not its file could be stored. */
    async finishUpload(id: string, uploadId: string, meta: MediaMeta = {}, owner = ''): Promise<string> {
      const part = partFile(uploadId, owner);
      const claimed = blobs.newIncomingFile(core.paths[0] ?? '');
      try {
        renameSync(part, claimed);
      } catch (cause) {
        throw noData(cause);
      }
      uploads.delete(part);
      space.release(part);

      const path = space._pickPath();
      const file = blobs.newIncomingFile(path);
      try {
        blobs.checkId(id);
        const bytes = sizeOf(claimed);
        blobs.requireRoom(bytes);
        await move(claimed, file);
        // Others may have taken the room meanwhile.
        blobs.requireRoom(bytes);
        return blobs.adoptFile(id, file, path, bytes, meta);
      } catch (error) {
        throw refusalOf(error);
      } finally {
        deleteFile(claimed);
        deleteFile(file);
      }
    },

    /** Forgets uploads that nobody has written to for a day, and takes up those that a restart interrupted. */
    expireUploads(): void {
      const folder = partFolder();
      for (const name of readdirSync(folder)) {
        if (!PART_RE.test(name)) continue;
        const file = join(folder, name);
        const { mtimeMs, size, blocks } = statSync(file);
        if (mtimeMs < core.now() - DAY_MS) drop(file);
        else if (!uploads.has(file)) {
          // What is missing is known to the client alone, which sends it again.
          uploadAt(file).written.add(0, size);
          space.hold(file, blocks === undefined ? size : Math.min(blocks * 512, size));
        }
      }
    },
  };
};
