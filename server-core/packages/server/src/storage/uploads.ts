/** Files that arrive in parts or as a stream; memory does not grow with the file. */
import {
  closeSync,
  constants,
  fstatSync,
  ftruncateSync,
  openSync,
  readdirSync,
  renameSync,
  statSync,
  writeSync,
} from 'node:fs';
import { copyFile, open } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { bytesToHex, utf8 } from '@tarvesk/crypto/bytes';
import { sha256 } from '@tarvesk/crypto/primitives';
import { AppError } from '@tarvesk/platform';
import type { Blobs, MediaMeta } from './blobs.ts';
import { incomingFolder, type StorageCore } from './core.ts';
import { deleteFile, type Space, storageFull, tooLarge } from './space.ts';

const DAY_MS = 24 * 3_600_000;

const hashOf = (text: string): string => bytesToHex(sha256(utf8(text)));

/** An owner's uploads have names of their own, so that nobody else can write to, finish or drop them. */
function partName(uploadId: string, owner: string): string {
  const hex = uploadId.replace(/[-_]/g, '');
  const name = /^[0-9a-f]{1,128}$/i.test(hex) ? hex : hashOf(uploadId);
  return owner ? `${hashOf(owner).slice(0, 32)}-${name}.part` : `${name}.part`;
}

export const uploadOps = (core: StorageCore, space: Space, blobs: Blobs) => {
  /** Bytes written to each unfinished file; a hole in a part file takes no room. */
  const unfinished = new Map<string, number>();
  let unfinishedBytes = 0;

  function count(file: string, bytes: number): void {
    unfinishedBytes += bytes - (unfinished.get(file) ?? 0);
    unfinished.set(file, bytes);
  }

  function reserve(file: string, added: number, size: number): void {
    if (size > core.maxBytes) throw tooLarge();
    const before = unfinished.get(file) ?? 0;
    const after = Math.min(before + added, size);
    if (unfinishedBytes - before + after > core.maxBytes) throw storageFull();
    count(file, after);
  }

  function release(file: string): void {
    unfinishedBytes -= unfinished.get(file) ?? 0;
    unfinished.delete(file);
  }

  const partFolder = (): string => incomingFolder(core.paths[0] ?? '');
  const partFile = (uploadId: string, owner: string): string => join(partFolder(), partName(uploadId, owner));
  const sizeOf = (file: string): number => statSync(file, { throwIfNoEntry: false })?.size ?? 0;

  function drop(file: string): void {
    release(file);
    deleteFile(file);
  }

  function writePart(file: string, offset: number, bytes: Uint8Array): void {
    if (!(offset >= 0)) throw new AppError('Недопустимое смещение');
    const size = sizeOf(file);
    reserve(file, bytes.length, Math.max(size, offset + bytes.length));
    const part = openSync(file, constants.O_WRONLY | constants.O_CREAT, 0o600);
    try {
      for (let done = 0; done < bytes.length; ) {
        done += writeSync(part, bytes, done, bytes.length - done, offset + done);
      }
    } catch (error) {
      // Half a chunk at the end would shift everything that is appended after it.
      if (fstatSync(part).size > size) ftruncateSync(part, size);
      throw error;
    } finally {
      closeSync(part);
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
    appendChunk(uploadId: string, bytes: Uint8Array, owner = ''): void {
      const file = partFile(uploadId, owner);
      writePart(file, sizeOf(file), bytes);
    },

    /** Parts may come in any order; what none has written yet reads as zeros. */
    writeChunkAt(uploadId: string, offset: number, bytes: Uint8Array, owner = ''): void {
      writePart(partFile(uploadId, owner), Math.trunc(offset), bytes);
    },

    tmpSize: (uploadId: string, owner = ''): number => sizeOf(partFile(uploadId, owner)),

    abortUpload(uploadId: string, owner = ''): void {
      drop(partFile(uploadId, owner));
    },

    /** The upload is gone afterwards, whether or not its file could be stored. */
    async finishUpload(id: string, uploadId: string, meta: MediaMeta = {}, owner = ''): Promise<string> {
      const part = partFile(uploadId, owner);
      const claimed = blobs.newIncomingFile(core.paths[0] ?? '');
      try {
        renameSync(part, claimed);
      } catch (cause) {
        throw new AppError('Нет данных загрузки', { cause });
      }
      release(part);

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
      } finally {
        deleteFile(claimed);
        deleteFile(file);
      }
    },

    /** A refused stream is read to its end unstored: its sender takes the answer only after that. */
    async putStream(id: string, stream: Readable, { nonce, mime }: MediaMeta = {}): Promise<string> {
      blobs.checkId(id);
      const path = space._pickPath();
      const file = blobs.newIncomingFile(path);
      let bytes = 0;
      try {
        const target = await open(file, 'wx', 0o600);
        try {
          for await (const chunk of stream.iterator({ destroyOnReturn: false })) {
            bytes += chunk.length;
            reserve(file, chunk.length, bytes);
            await target.writeFile(chunk);
          }
          await target.sync();
        } finally {
          await target.close();
        }
        blobs.requireRoom(bytes, 'Хранилище сервера заполнено');
        return blobs.adoptFile(id, file, path, bytes, { nonce, mime });
      } catch (error) {
        stream.resume();
        throw error;
      } finally {
        drop(file);
      }
    },

    /** Forgets uploads that nobody has written to for a day, and counts the others. */
    expireUploads(): void {
      const folder = partFolder();
      for (const name of readdirSync(folder)) {
        if (!name.endsWith('.part')) continue;
        const file = join(folder, name);
        const { mtimeMs, size, blocks } = statSync(file);
        if (mtimeMs < core.now() - DAY_MS) drop(file);
        else if (!unfinished.has(file))
          count(file, blocks === undefined ? size : Math.min(blocks * 512, size));
      }
    },
  };
};
