/** Room for new files: where they go, and which cached copies are dropped for them. No other file ever is. */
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

/** Deleted while it was on its way. */
export const removed = (): AppError => new AppError('Файл удалён', { status: 410, code: 'removed' });

/** A disk that is full before the limit is reached says so in words for programmers. */
export const refusalOf = (error: unknown): unknown => (isDiskFull(error) ? storageFull() : error);

export function refuse(error: unknown): never {
  throw refusalOf(error);
}

/** Of the limit, for files of other homeservers: theirs must leave room for what this server's users send. */
const FOREIGN_SHARE = 0.5;

/** On every disk. With files up to the last byte nobody could write, or delete a message to make room. */
const KEPT_FROM_FILES = 64 * 1024 * 1024;

/** How long the fleet's word counts that it has a file. */
const CONFIRMED_MS = DAY_MS;

/** For what a restart has left. */
const NOBODY = userPays('');

/** An unfinished file: a hole in it takes no room. */
interface Reserved {
  readonly payer: Payer;
  readonly bytes: number;
  readonly end: number;
}

const BLOCK = 4096;
/** What the disk gives to a file, however small. */
const blocksOf = (bytes: number): number => Math.ceil(bytes / BLOCK) * BLOCK;

export type Space = ReturnType<typeof spaceOps>;

export const spaceOps = (core: StorageCore) => {
  const bytesPerFolder = (): Map<string, number> =>
    new Map(core.paths.map((path) => [path, core.usage.get(path) ?? 0]));

  /** With files in folders that are no longer listed. */
  const totalBytes = (): number => [...core.usage.values()].reduce((total, bytes) => total + bytes, 0);

  function freeOn(path: string): number {
    try {
      accessSync(path, constants.W_OK);
      return core.freeIn(path);
    } catch {
      // Its disk is gone, or read-only since a fault.
      return 0;
    }
  }

  /** The emptiest folder, of those whose disks have about the most room; the first listed of equals. */
  function _pickPath(): string {
    const folders = [...bytesPerFolder()].map(([path, bytes]) => ({ path, bytes, free: freeOn(path) }));
    const most = Math.max(...folders.map(({ free }) => free));
    const [first, ...others] = folders.filter(({ free }) => free * 1.1 >= most);
    if (!first) throw new AppError('Нет папок хранилища');
    return others.reduce((least, folder) => (folder.bytes < least.bytes ? folder : least), first).path;
  }

  /** What the fleet had once may be gone from there: then the copy here is the last one. */
  function isSpare(id: string, { cold }: MediaIndexEntry): boolean {
    // A clock that was put back says nothing.
    if (!cold || Math.abs(core.now() - cold.at) < CONFIRMED_MS) return true;
    core.update(id, { cold: { ...cold, alone: true } });
    return false;
  }

  /** Drops cached copies, oldest access first, and gives their files. */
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

  /** Whether `incoming` bytes fit, after dropping as many cached copies as that takes, oldest access first. */
  function _evictUntilFits(incoming: number): boolean {
    const fits = () => totalBytes() + incoming <= core.maxBytes;
    if (fits()) return true;

    const dropped = core.clear(dropUntil(fits), { isSafe: false });
    for (const file of dropped) deleteFile(file);
    if (fits()) return true;

    try {
      core.onPressure?.();
    } catch {
      // The refusal stands whether or not the drive tier could be woken.
    }
    return false;
  }

  /** As above where the disk has less room than the limit leaves. No copy is dropped when all would not be enough. */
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
    // The only one who has files here may fill the storage to the last byte.
    const others = core.uploaders.size - Number(core.uploaders.has(uploaderMark(name)));
    if (payer.isPeer || others > 0 || bytes > free) throw storageFull();
  }

  return {
    /** What an unfinished file takes up that a restart has left. */
    hold,

    /** Before `added` bytes go into an unfinished file, the last of them at `end`. */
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

    /** For what never became a file. */
    giveBack(file: string): void {
      const { payer, bytes } = reserved.get(file) ?? { payer: NOBODY, bytes: 0 };
      core.intake.add(payer, -bytes);
      release(file);
    },
    requireForeignRoom,

    bytesPerFolder,
    totalBytes,
    /**
     * With what can't give way: of all room, or of the part of other homeservers if that is fuller. What finds none there stays at its
     * sender's homeserver alone, and is gone with that.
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

/** A file that can't be deleted takes room but does no harm. */
export function deleteFile(file: string): void {
  try {
    unlinkSync(file);
  } catch {}
}
