/** The list of media files from a backup. It leads to the files on the drive; those that were only on a lost disk are gone. */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { AppError, errorMessage } from '@tarvesk/basics';
import { isDiskFull, writeFileAtomic } from '@tarvesk/platform';
import { INDEX_FILE, MediaIndex, type MediaIndexEntry } from '../storage/index.ts';

const COPY = /^media-index-(\d+)\.json$/;

const lastChangeIn = (entries: readonly MediaIndexEntry[]): number =>
  entries.reduce((last, { at, cold }) => Math.max(last, at, cold?.at ?? 0), 0);

/** Whether a folder has a list, or what one as new as the saved one can be made from: it may once have been another's place. */
function hasList(folder: string, saved: readonly MediaIndexEntry[]): boolean {
  const file = join(folder, INDEX_FILE);
  if (existsSync(file)) return true;
  if (!['.previous', '.log'].some((end) => existsSync(file + end))) return false;
  return lastChangeIn([...new MediaIndex(file).entries.values()]) >= lastChangeIn(saved);
}

/** `copy` may be missing: then nothing was stored yet. */
const readCopy = (copy: string): Record<string, MediaIndexEntry> =>
  JSON.parse((existsSync(copy) && readFileSync(copy, 'utf8')) || '{}');

export function restoreList(copy: string, folder: string, log: (line: string) => void): void {
  const target = join(folder, INDEX_FILE);
  const saved = readCopy(copy);
  if (hasList(folder, Object.values(saved))) {
    log(`${target}: цел, остаётся как есть`);
    return;
  }
  const entries = Object.entries(saved);
  const kept = entries.flatMap(([id, entry]): [string, MediaIndexEntry][] => {
    const path = [folder, entry.path].find((place) => existsSync(join(place, `${id}.blob`)));
    if (path) return [[id, { ...entry, path }]];
    return entry.cold ? [[id, { ...entry, path: folder, local: false }]] : [];
  });
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileAtomic(target, JSON.stringify(Object.fromEntries(kept)));
  log(`файлов: ${kept.length}, потеряно: ${entries.length - kept.length}`);
}

/**
 * The first folder has the list. Where the operator has named another one, it comes from its former place: one of `others`, or
 * where files are. Else the disk was lost, and without a copy the server would forget what it has on the drive as well.
 */
export function bringBackList(
  backups: string,
  [folder = '', ...others]: readonly string[],
  log: (line: string) => void,
): void {
  const target = join(folder, INDEX_FILE);
  if (existsSync(target)) return;
  const names = existsSync(backups) ? readdirSync(backups) : [];
  const times = names.flatMap((name) => Number(COPY.exec(name)?.[1]) || []);
  const copy = join(backups, `media-index-${Math.max(...times)}.json`);
  try {
    const saved = Object.values(readCopy(copy));
    const places = new Set([...others, ...saved.map(({ path }) => path)]);
    for (const former of [...places].map((place) => join(place, INDEX_FILE)).filter(existsSync)) {
      const { entries } = new MediaIndex(former);
      // Earlier versions have left lists behind that are out of date.
      if (!existsSync(target) && lastChangeIn([...entries.values()]) >= lastChangeIn(saved)) {
        writeFileAtomic(target, JSON.stringify(Object.fromEntries(entries)));
        log(`список файлов перенесён в ${folder}, прежний: ${former}`);
      }
      // None stays, or it would count again once its folder is the first. Whoever goes back at once still has it by the other name.
      for (const name of [former, `${former}.log`])
        if (existsSync(name)) renameSync(name, `${name}.previous`);
    }
    if (hasList(folder, saved) || times.length === 0) return;
    log(`⚠ в ${folder} нет списка файлов: он взят из снимка`);
    restoreList(copy, folder, log);
  } catch (error) {
    // The server would begin a new one there, and forget all files.
    if (isDiskFull(error)) throw new AppError(`На диске нет места для списка файлов: ${target}`);
    log(`список не взят: ${errorMessage(error)}`);
  }
}
