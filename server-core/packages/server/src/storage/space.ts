/** Room for new files: where they go, and which cached copies are dropped for them. No other file ever is. */
import { rmSync } from 'node:fs';
import { AppError } from '@tarvesk/platform';
import { blobFile, isLocalEntry, limitOf, type StorageCore } from './core.ts';

const STORAGE_FULL =
  'Хранилище сервера заполнено — файл не принят (старые файлы переезжают на Tarvesk-Drive, попробуйте позже)';

export const storageFull = (text = STORAGE_FULL): AppError =>
  new AppError(text, { status: 507, code: 'storage-full' });
export const tooLarge = (): AppError => new AppError('Файл больше общего лимита хранилища');

export type Space = ReturnType<typeof spaceOps>;

export const spaceOps = (core: StorageCore) => {
  function bytesPerFolder(): Map<string, number> {
    const used = new Map(core.paths.map((path) => [path, 0]));
    for (const entry of core.index.values()) {
      const bytes = used.get(entry.path);
      if (bytes !== undefined && isLocalEntry(entry)) used.set(entry.path, bytes + entry.bytes);
    }
    return used;
  }

  function totalBytes(): number {
    let total = 0;
    for (const entry of core.index.values()) if (isLocalEntry(entry)) total += entry.bytes;
    return total;
  }

  /** The emptiest folder; the first listed of equals. */
  function _pickPath(): string {
    const [first, ...others] = bytesPerFolder();
    if (!first) throw new AppError('Нет папок хранилища');
    return others.reduce((least, folder) => (folder[1] < least[1] ? folder : least), first)[0];
  }

  /** Whether `incoming` bytes fit, after dropping as many cached copies as that takes, oldest access first. */
  function _evictUntilFits(incoming: number): boolean {
    let total = totalBytes();
    const fits = () => total + incoming <= core.maxBytes;
    if (fits()) return true;

    const cached = [...core.index]
      .filter(([, entry]) => entry.cold && isLocalEntry(entry))
      .sort(([, a], [, b]) => (a.la ?? a.at) - (b.la ?? b.at));
    const dropped: string[] = [];
    for (const [id, entry] of cached) {
      if (fits()) break;
      entry.local = false;
      core.media.changed(id);
      total -= entry.bytes;
      dropped.push(blobFile(id, entry));
    }
    if (dropped.length) core.media.commitLater();
    for (const file of dropped) deleteFile(file);
    if (fits()) return true;

    try {
      core.onPressure?.();
    } catch {
      // The refusal stands whether or not the drive tier could be woken.
    }
    return false;
  }

  return {
    bytesPerFolder,
    totalBytes,
    _pickPath,
    _evictUntilFits,

    setMaxBytes(bytes: number): void {
      core.maxBytes = limitOf(bytes);
      _evictUntilFits(0);
    },
  };
};

/** A file that can't be deleted takes room but does no harm. */
export function deleteFile(file: string): void {
  try {
    rmSync(file, { force: true });
  } catch {}
}
