/** Uploads in parts, put together on disk: memory does not grow with the file. */
import { constants, existsSync, readdirSync, statSync } from 'node:fs';
import { type FileHandle, open, truncate } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { AppError, DAY_MS, HeldBytes, type HeldPart } from '@tarvesk/basics';
import { type Payer, peerPays, userPays } from '../accounts/intake.ts';
import type { Blobs, MediaMeta } from './blobs.ts';
import { incomingFolder, incomingIn, type StorageCore } from './core.ts';
import { FinishedUploads, uploadMark } from './finished.ts';
import { hashOf } from './foreign.ts';
import { linkOrCopy, syncFile } from './links.ts';
import { deleteFile, refusalOf, refuse, removed, type Space, tooLarge } from './space.ts';
import { WrittenSpans } from './written-spans.ts';

export type Pieces = Iterable<Uint8Array> | AsyncIterable<Uint8Array>;

/** Beyond it whoever has begun most loses the oldest. */
const MAX_UPLOADS = 10_000;

/** Who writes to the copies that a homeserver sends. */
export const serverOwner = (domain: string): string => `server ${domain}`;
const SERVER = serverOwner('');
const isServer = (owner: string): boolean => owner.startsWith(SERVER);
const payerOf = (owner: string): Payer =>
  isServer(owner) ? peerPays(owner.slice(SERVER.length)) : userPays(owner);

interface Upload {
  readonly file: string;
  readonly payer: Payer;
  readonly place: HeldPart;
  readonly written: WrittenSpans;
  /** What was appended last: the next part goes behind it. */
  lastAppend: Promise<unknown>;
}

const PART_RE = /^(?:[0-9a-f]{32}-)?[0-9a-f]+\.part$/i;

const noData = () => new AppError('Нет данных загрузки');

/** An owner's uploads have names of their own, so that nobody else can write to, finish or drop them. */
const prefixOf = (owner: string): string => (owner ? `${hashOf(owner).slice(0, 32)}-` : '');

function partName(uploadId: string, owner: string): string {
  const hex = uploadId.replace(/[-_]/g, '');
  const name = /^[0-9a-f]{1,128}$/i.test(hex) ? hex : hashOf(uploadId);
  return `${prefixOf(owner)}${name}.part`;
}

export async function writeWhole(file: FileHandle, bytes: Uint8Array, position: number): Promise<void> {
  for (let done = 0; done < bytes.length; ) {
    const { bytesWritten } = await file.write(bytes, done, bytes.length - done, position + done);
    done += bytesWritten;
  }
}

export const uploadOps = (core: StorageCore, space: Space, blobs: Blobs) => {
  const uploads = new Map<string, Upload>();
  const places = new HeldBytes(MAX_UPLOADS, drop);
  const finished = new FinishedUploads(core);
  /** Parts that are becoming files: one more byte written to them would stand in the file. */
  const finishing = new Set<string>();

  /** It stays on the disk that had room when it began. */
  function partFile(uploadId: string, owner: string): string {
    const name = partName(uploadId, owner);
    const files = core.paths.map((path) => join(incomingIn(path), name));
    const begun = files.find((file) => uploads.has(file) || existsSync(file));
    return begun ?? join(incomingFolder(space._pickPath()), name);
  }
  const sizeOf = (file: string): number => statSync(file, { throwIfNoEntry: false })?.size ?? 0;

  function addUpload(file: string, payer: Payer): Upload {
    const place = places.hold(payer.owner, file);
    const upload: Upload = { file, payer, place, written: new WrittenSpans(), lastAppend: Promise.resolve() };
    uploads.set(file, upload);
    place.set(1);
    return upload;
  }

  function forget(file: string): void {
    uploads.get(file)?.place.end();
    uploads.delete(file);
  }

  function uploadOf(uploadId: string, owner: string): Upload {
    const file = partFile(uploadId, owner);
    const known = uploads.get(file);
    if (known) return known;
    if (finishing.has(file)) throw noData();
    // A client may use an id again for another file.
    finished.forget(uploadMark(file));
    return addUpload(file, payerOf(owner));
  }

  function drop(file: string): void {
    if (finishing.has(file)) return;
    forget(file);
    space.giveBack(file);
    deleteFile(file);
  }

  async function write(upload: Upload, offset: number, pieces: Pieces): Promise<void> {
    const part = await open(upload.file, constants.O_WRONLY | constants.O_CREAT, 0o600).catch(refuse);
    let end = offset;
    try {
      for await (const piece of pieces) {
        await core.turn(upload.payer.owner);
        // Finished or dropped meanwhile: the file belongs to a blob now, or to nobody.
        if (uploads.get(upload.file) !== upload) throw noData();
        space.reserve(upload.file, piece.length, end + piece.length, upload.payer);
        await writeWhole(part, piece, end);
        end += piece.length;
      }
      // Once answered, a client never sends it again: lost in a power cut, it would be a hole that reads as zeros.
      await part.datasync();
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

  /** Makes a whole upload the blob. Its part stays until then: the end of the process must not cost the client its file. */
  async function adopt(id: string, part: string, meta: MediaMeta, owner: string): Promise<string> {
    const isRemoved = core.removals.watch(id, meta);
    // On its own disk it needs no second room.
    const path = core.paths.find((folder) => incomingIn(folder) === dirname(part)) ?? space._pickPath();
    const file = blobs.newIncomingFile(path);
    let isOver = true;
    try {
      blobs.checkId(id);
      const bytes = sizeOf(part);
      blobs.requireRoom(id, bytes);
      await linkOrCopy(part, file);
      await syncFile(file);
      if (isRemoved()) throw removed();
      const stored = await blobs.adoptFile(id, file, path, bytes, meta);
      core.intake.add(payerOf(owner), bytes);
      return stored;
    } catch (error) {
      const refusal = refusalOf(error);
      isOver = refusal instanceof AppError;
      throw refusal;
    } finally {
      if (isOver) deleteFile(part);
      deleteFile(file);
      finishing.delete(part);
    }
  }

  return {
    async appendChunk(uploadId: string, pieces: Pieces, owner = ''): Promise<void> {
      const upload = uploadOf(uploadId, owner);
      const appended = upload.lastAppend.then(() => append(upload, pieces));
      upload.lastAppend = appended.catch(() => {});
      return appended;
    },

    /** Parts may come in any order and at once, each as it arrives. */
    async writeChunkAt(uploadId: string, offset: number, pieces: Pieces, owner = ''): Promise<void> {
      if (!(offset >= 0)) throw new AppError('Недопустимое смещение', { status: 400 });
      if (offset >= core.maxBytes) throw tooLarge();
      return write(uploadOf(uploadId, owner), Math.trunc(offset), pieces);
    },

    tmpSize: (uploadId: string, owner = ''): number => sizeOf(partFile(uploadId, owner)),

    /** Deletes what has come of an upload; a file that it has become stays. */
    dropUpload(uploadId: string, owner = ''): void {
      drop(partFile(uploadId, owner));
    },

    /** For a client that doesn't know how its upload ended: deletes also the file that it may have become. */
    async abortUpload(uploadId: string, owner = ''): Promise<void> {
      const part = partFile(uploadId, owner);
      drop(part);
      const up = uploadMark(part);
      const id = await finished.get(up)?.catch(() => undefined);
      finished.forget(up);
      if (id !== undefined) core.discard(() => blobs.removeEntry(id));
    },

    /** Drops an upload that is not whole. A `size` of 0 stands for one that its sender did not tell. */
    checkUpload(uploadId: string, size: number, owner = ''): void {
      const file = partFile(uploadId, owner);
      const length = sizeOf(file);
      if ((length === 0 || finishing.has(file)) && finished.get(uploadMark(file))) return;
      const expected = size > 0 ? size : length;
      const written = uploads.get(file)?.written.bytes ?? length;
      if (length === expected && written === length) return;
      drop(file);
      const collected = length === expected ? written : length;
      throw new AppError(`Собрано ${collected} байт из ${expected}`, { status: 400 });
    },

    /** The upload is gone afterwards, unless a fault of the moment kept it from being stored. Asked again, it gives the same file. */
    async finishUpload(id: string, uploadId: string, meta: MediaMeta = {}, owner = ''): Promise<string> {
      const part = partFile(uploadId, owner);
      const up = uploadMark(part);
      if (finishing.has(part) || !existsSync(part)) {
        const known = finished.get(up);
        if (known) return known;
        throw noData();
      }
      finishing.add(part);
      forget(part);
      // Counted again once it is a file.
      space.giveBack(part);
      return finished.add(up, adopt(id, part, { ...meta, owner, up }, owner));
    },

    /** Stores a small file that comes in one request, once for each upload id however often it is sent. */
    storeOnce(uploadId: string, owner: string, store: (up: string) => Promise<string>): Promise<string> {
      const up = uploadMark(partFile(uploadId, owner));
      return finished.get(up) ?? finished.add(up, store(up));
    },

    /** Forgets uploads that nobody has written to for a day, and takes up those that a restart interrupted. */
    expireUploads(): void {
      const folders = core.paths.map(incomingIn).filter(existsSync);
      for (const file of folders.flatMap((path) => readdirSync(path).map((name) => join(path, name)))) {
        if (!PART_RE.test(basename(file))) continue;
        const { mtimeMs, size, blocks } = statSync(file);
        // A restart has left the part of an upload that is a file already.
        const isFile = !uploads.has(file) && finished.get(uploadMark(file)) !== undefined;
        if (isFile || mtimeMs < core.now() - DAY_MS) drop(file);
        else if (!uploads.has(file)) {
          // What is missing is known to the client alone, which sends it again.
          addUpload(file, payerOf('')).written.add(0, size);
          space.hold(file, blocks === undefined ? size : Math.min(blocks * 512, size));
        }
      }
    },
  };
};
