/** Puts uploads together on the disk from their parts, so that a large file takes no more memory than a small one. */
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

/** The most uploads at a time. Beyond them, the user with the most uploads loses his oldest. */
const MAX_UPLOADS = 10_000;

/** The name under which another homeserver owns the files that it sends. */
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
  /** Resolves when the last part without a position is written. The next one follows behind it. */
  lastAppend: Promise<unknown>;
}

const PART_RE = /^(?:[0-9a-f]{32}-)?[0-9a-f]+\.part$/i;

const noData = () => new AppError('Нет данных загрузки');

/** The beginning of a user's upload names. Nobody else's uploads have it, so nobody can write to them. */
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
  /** Uploads that are being stored as files. Nothing more may be written to them. */
  const finishing = new Set<string>();

  /** The file that holds an upload. All its parts go to the same disk. */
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
    // A client may use an old upload's id for another file. The old file is then no longer its result.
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
        // The upload was finished or deleted while this part was on its way.
        if (uploads.get(upload.file) !== upload) throw noData();
        space.reserve(upload.file, piece.length, end + piece.length, upload.payer);
        await writeWhole(part, piece, end);
        end += piece.length;
      }
      // Clients never repeat a part that was confirmed. So it must be on the disk first, or a power cut would leave a
      // gap of zeros.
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
      // A part that was only half written is cut off, since it would shift all following ones.
      if (uploads.get(upload.file) === upload) {
        if (end === 0) drop(upload.file);
        else await truncate(upload.file, end);
      }
      throw error;
    }
  }

  /**
   * Stores a complete upload as a file. The upload is deleted only afterwards: if the homeserver ends meanwhile, the
   * client can finish it again.
   */
  async function adopt(id: string, part: string, meta: MediaMeta, owner: string): Promise<string> {
    const isRemoved = core.removals.watch(id, meta);
    // The file goes to the disk of the upload, where it takes no second room.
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

    /** Writes a part at its position. Parts may come in any order, several at once. */
    async writeChunkAt(uploadId: string, offset: number, pieces: Pieces, owner = ''): Promise<void> {
      if (!(offset >= 0)) throw new AppError('Недопустимое смещение', { status: 400 });
      if (offset >= core.maxBytes) throw tooLarge();
      return write(uploadOf(uploadId, owner), Math.trunc(offset), pieces);
    },

    tmpSize: (uploadId: string, owner = ''): number => sizeOf(partFile(uploadId, owner)),

    /** Deletes an upload. If it has become a file, the file stays. */
    dropUpload(uploadId: string, owner = ''): void {
      drop(partFile(uploadId, owner));
    },

    /** Deletes an upload, and the file if it has become one. For a client that doesn't know whether it has. */
    async abortUpload(uploadId: string, owner = ''): Promise<void> {
      const part = partFile(uploadId, owner);
      drop(part);
      const up = uploadMark(part);
      const id = await finished.get(up)?.catch(() => undefined);
      finished.forget(up);
      if (id !== undefined) core.discard(() => blobs.removeEntry(id));
    },

    /**
     * Fails when an upload is not complete, and deletes it. A client that doesn't know the length gives 0 as `size`.
     */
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

    /**
     * Makes a complete upload a file. After a temporary fault the upload stays, and the client can try again. A
     * repeated request gives the same file.
     */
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
      // The upload no longer counts for its user, since the file will.
      space.giveBack(part);
      return finished.add(up, adopt(id, part, { ...meta, owner, up }, owner));
    },

    /** Stores a small file that comes in one request. A client that sends it twice gets the same file. */
    storeOnce(uploadId: string, owner: string, store: (up: string) => Promise<string>): Promise<string> {
      const up = uploadMark(partFile(uploadId, owner));
      return finished.get(up) ?? finished.add(up, store(up));
    },

    /** Deletes uploads that got nothing for a day. Younger ones from before a restart go on. */
    expireUploads(): void {
      const folders = core.paths.map(incomingIn).filter(existsSync);
      for (const file of folders.flatMap((path) => readdirSync(path).map((name) => join(path, name)))) {
        if (!PART_RE.test(basename(file))) continue;
        const { mtimeMs, size, blocks } = statSync(file);
        // The upload became a file, but the homeserver ended before it could delete the upload.
        const isFile = !uploads.has(file) && finished.get(uploadMark(file)) !== undefined;
        if (isFile || mtimeMs < core.now() - DAY_MS) drop(file);
        else if (!uploads.has(file)) {
          // The client sends all parts again that were not confirmed. So what is here counts as complete.
          addUpload(file, payerOf('')).written.add(0, size);
          space.hold(file, blocks === undefined ? size : Math.min(blocks * 512, size));
        }
      }
    },
  };
};
