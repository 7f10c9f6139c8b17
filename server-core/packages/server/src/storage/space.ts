/**
 * Finds room for new files. If there is none, it deletes copies of files that the distributed drive has too, and no
 * others.
 */
import { accessSync, constants, unlinkSync } from 'node:fs';
import { dirname } from 'node:path';
import { AppError, DAY_MS } from '@tarvesk/basics';
import { isDiskFull } from '@tarvesk/platform';
import { type Payer, userPays } from '../accounts/intake.ts';
import { blobFile, limitOf, type StorageCore } from './core.ts';
import { uploaderMark } from './foreign.ts';
import type { MediaIndexEntry } from './media-index.ts';

const STORAGE_FULL =
  'Хранилище сервера заполнено — файл не принят (старые файлы переезжают на Tarvesk-Drive, попробуйте позже)';

export const storageFull = (text = STORAGE_FULL): AppError =>
  new AppError(text, { status: 413, code: 'storage-full' });
export const tooLarge = (): AppError =>
  new AppError('Файл больше общего лимита хранилища', { status: 413, code: 'file-too-large' });

/** The refusal of a file that was deleted while it was on its way. */
export const removed = (): AppError => new AppError('Файл удалён', { status: 410, code: 'removed' });

/** Turns the error of a full disk, which only programmers understand, into one that tells users what is wrong. */
export const refusalOf = (error: unknown): unknown => (isDiskFull(error) ? storageFull() : error);

export function refuse(error: unknown): never {
  throw refusalOf(error);
}

/** Files of other homeservers may take half of the storage. The rest is for what users of this one upload. */
const FOREIGN_SHARE = 0.5;

/**
 * How much of each disk files leave free. On a disk that is full to the last byte, nobody could write a message, or
 * delete one to make room.
 */
const KEPT_FROM_FILES = 64 * 1024 * 1024;

/** How long the drive's word counts that it has a file. After that it may have lost the file. */
const CONFIRMED_MS = DAY_MS;

/** Stands for the unknown users whose uploads are from before a restart. */
const NOBODY = userPays('');

/** The room that an unfinished file takes. `bytes` have arrived. `end` is its length, with the gaps between them. */
interface Reserved {
  readonly payer: Payer;
  readonly bytes: number;
  readonly end: number;
}

const BLOCK = 4096;
/** A disk gives whole blocks, however small the file is. */
const blocksOf = (bytes: number): number => Math.ceil(bytes / BLOCK) * BLOCK;

export type Space = ReturnType<typeof spaceOps>;

export const spaceOps = (core: StorageCore) => {
  const bytesPerFolder = (): Map<string, number> =>
    new Map(core.paths.map((path) => [path, core.usage.get(path) ?? 0]));

  /** Bytes of all files here. Some may lie in folders that are no longer in the settings. */
  const totalBytes = (): number => [...core.usage.values()].reduce((total, bytes) => total + bytes, 0);

  function freeOn(path: string): number {
    try {
      accessSync(path, constants.W_OK);
      return core.freeIn(path);
    } catch {
      // The disk is gone, or can't be written since a fault.
      return 0;
    }
  }

  /** The folder for a new file: the one with the fewest bytes, among those whose disks have about the most room. */
  function _pickPath(): string {
    const folders = [...bytesPerFolder()].map(([path, bytes]) => ({ path, bytes, free: freeOn(path) }));
    const most = Math.max(...folders.map(({ free }) => free));
    const [first, ...others] = folders.filter(({ free }) => free * 1.1 >= most);
    if (!first) throw new AppError('Нет папок хранилища');
    return others.reduce((least, folder) => (folder.bytes < least.bytes ? folder : least), first).path;
  }

  /**
   * Whether the copy here may be deleted. Not if the drive has said nothing of the file for a day: this copy may be the
   * last one.
   */
  function isSpare(id: string, { cold }: MediaIndexEntry): boolean {
    // The clock may have been set back, so a time in the future counts as recent.
    if (!cold || Math.abs(core.now() - cold.at) < CONFIRMED_MS) return true;
    core.update(id, { cold: { ...cold, alone: true } });
    return false;
  }

  /**
   * Marks copies as deleted until there is enough room, the longest unread ones first. The caller deletes the files
   * that this gives.
   */
  const dropUntil = (isEnough: () => boolean) => (): string[] => {
    const dropped: string[] = [];
    for (const [id, entry] of core.index.cachedCopies()) {
      if (!isSpare(id, entry)) continue;
      core.update(id, { local: false });
      dropped.push(blobFile(id, entry));
      if (isEnough()) break;
    }
    return dropped;
  };

  /** Makes room for `incoming` bytes under the storage's limit. False when all spare copies together are not enough. */
  function _evictUntilFits(incoming: number): boolean {
    const fits = () => totalBytes() + incoming <= core.maxBytes;
    if (fits()) return true;

    const dropped = core.clear(dropUntil(fits), { isSafe: false });
    for (const file of dropped) deleteFile(file);
    if (fits()) return true;

    try {
      core.onPressure?.();
    } catch {
      // The new file is refused in any case. `onPressure` only tries to make room for later ones.
    }
    return false;
  }

  /**
   * Makes room on the disk of a folder, which may be full before the storage's limit is reached. If all spare copies
   * together are not enough, none is deleted.
   */
  function makeRoomOn(path: string, bytes: number, kept = KEPT_FROM_FILES): boolean {
    const missing = (): number => bytes + kept - core.freeIn(path);
    const before = missing();
    if (before <= 0) return true;
    if (before > core.cachedBytes) return false;
    _evictUntilFits(core.maxBytes - totalBytes() + before);
    return missing() <= 0;
  }

  const reserved = new Map<string, Reserved>();
  const reservedBytes = { all: 0, foreign: 0 };

  function count({ bytes, payer }: Reserved, sign: 1 | -1): void {
    reservedBytes.all += sign * blocksOf(bytes);
    if (payer.isPeer) reservedBytes.foreign += sign * blocksOf(bytes);
  }

  function release(file: string): void {
    const held = reserved.get(file);
    if (held) count(held, -1);
    reserved.delete(file);
  }

  function hold(file: string, bytes: number, end = bytes, payer = NOBODY): void {
    release(file);
    const held = { bytes, end, payer };
    reserved.set(file, held);
    count(held, 1);
  }

  function requireForeignRoom(bytes: number): void {
    if (core.foreignBytes + bytes > core.maxBytes * FOREIGN_SHARE) throw storageFull();
  }

  function requireShare(payer: Payer, bytes: number): void {
    const [name] = payer.owner;
    if (!name) return;
    const free = core.maxBytes - totalBytes() + core.cachedBytes - reservedBytes.all;
    const most = core.maxBytes * FOREIGN_SHARE;
    const room = payer.isPeer
      ? { free: Math.min(free, most - core.foreignBytes - reservedBytes.foreign), total: most }
      : { free, total: core.maxBytes };
    if (core.intake.hasRoom(payer, bytes, room)) return;
    // A user may fill the storage to the last byte if nobody else has files here.
    const others = core.uploaders.size - Number(core.uploaders.has(uploaderMark(name)));
    if (payer.isPeer || others > 0 || bytes > free) throw storageFull();
  }

  return {
    /** Counts an unfinished file from before a restart. */
    hold,

    /** Makes room for `added` bytes of an unfinished file, before they are written. The last of them is at `end`. */
    reserve(file: string, added: number, end: number, payer: Payer): void {
      if (end > core.maxBytes) throw tooLarge();
      const before = reserved.get(file) ?? { bytes: 0, end: 0 };
      const length = Math.max(before.end, end);
      const bytes = Math.min(before.bytes + added, length);
      const own = bytes - blocksOf(before.bytes);
      if (payer.isPeer) requireForeignRoom(reservedBytes.foreign + own);
      if (!_evictUntilFits(reservedBytes.all + own)) throw storageFull();
      requireShare(payer, own);
      if (!makeRoomOn(dirname(file), added)) throw storageFull();
      hold(file, bytes, length, payer);
      core.intake.add(payer, bytes - before.bytes);
    },

    release,
    requireShare,

    /** Ends an upload that has not become a file. Its bytes no longer count for its user. */
    giveBack(file: string): void {
      const { payer, bytes } = reserved.get(file) ?? { payer: NOBODY, bytes: 0 };
      core.intake.add(payer, -bytes);
      release(file);
    },
    requireForeignRoom,

    bytesPerFolder,
    totalBytes,
    /**
     * How full the storage is, without the copies that may be deleted. If the half for other homeservers is fuller than
     * the whole, that half counts, since their files find no room.
     */
    percentFull(): number {
      const used = Math.max(totalBytes() - core.cachedBytes, core.foreignBytes / FOREIGN_SHARE);
      return Math.floor((100 * used) / core.maxBytes);
    },
    _pickPath,
    _evictUntilFits,
    makeRoomOn,

    setMaxBytes(bytes: number): void {
      core.maxBytes = limitOf(bytes);
      _evictUntilFits(0);
    },
  };
};

/** Deletes a file from the disk. A failure is ignored, since the file then only takes up room. */
export function deleteFile(file: string): void {
  try {
    unlinkSync(file);
  } catch {}
}
