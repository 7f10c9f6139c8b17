/** The list of media files from a backup. It leads to the files on the drive; those that were only on a lost disk are gone. */
import { existsSync, mkdirSync, readdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { readIfPresent, writeFileAtomic } from '@tarvesk/platform';
import { fieldsOf, parseJson } from '@tarvesk/wire';
import { COPY_FILE, INDEX_FILE, MediaIndex, type MediaIndexEntry } from '../storage/index.ts';

const COPY = /^media-index-(\d+)\.json$/;

const lastChangeIn = (entries: readonly MediaIndexEntry[]): number =>
  entries.reduce((last, { at, cold }) => Math.max(last, at, cold?.at ?? 0), 0);

/** One folder may have several names: links, mounts, a slash at the end. */
function isSame(file: string, other: string): boolean {
  const [one, two] = [file, other].map((path) => statSync(path, { throwIfNoEntry: false }));
  return one !== undefined && one.ino === two?.ino && one.dev === two.dev;
}

const entriesIn = (file: string): MediaIndexEntry[] => [...new MediaIndex(file).entries.values()];

/** Whether a folder has a list, or what one as new as the saved one can be made from. */
function hasList(folder: string, saved: readonly MediaIndexEntry[]): boolean {
  const file = join(folder, INDEX_FILE);
  if (existsSync(file)) return true;
  if (!['.previous', '.log'].some((end) => existsSync(file + end))) return false;
  return lastChangeIn(entriesIn(file)) >= lastChangeIn(saved);
}

/** `copy` may be missing: then nothing was stored yet. An operator's own may end in the middle. */
const readCopy = (copy: string) =>
  fieldsOf(parseJson(readIfPresent(copy) ?? '')) as Record<string, MediaIndexEntry>;

/** `paths`: the folders for files, which may have had other names. */
export function restoreList(
  copy: string,
  folder: string,
  paths: readonly string[],
  log: (line: string) => void,
): void {
  const target = join(folder, INDEX_FILE);
  const saved = readCopy(copy);
  if (hasList(folder, Object.values(saved))) {
    log(`${target}: цел, остаётся как есть`);
    return;
  }
  const entries = Object.entries(saved);
  const kept = entries.flatMap(([id, entry]): [string, MediaIndexEntry][] => {
    const path = [...paths, entry.path].find((place) => existsSync(join(place, `${id}.blob`)));
    if (path) return [[id, { ...entry, path }]];
    return entry.cold ? [[id, { ...entry, path: folder, local: false }]] : [];
  });
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileAtomic(target, JSON.stringify(Object.fromEntries(kept)));
  log(`файлов: ${kept.length}, потеряно: ${entries.length - kept.length}`);
}

/** The newest of the lists that are saved with the snapshots, and of those in the folders for files. */
function newestCopy(backups: string, paths: readonly string[]): string {
  const names = existsSync(backups) ? readdirSync(backups) : [];
  const times = names.flatMap((name) => Number(COPY.exec(name)?.[1]) || []);
  const saved = join(backups, `media-index-${Math.max(...times)}.json`);
  const age = (copy: string): number => lastChangeIn(Object.values(readCopy(copy)));
  return paths
    .map((path) => join(path, COPY_FILE))
    .reduce((newest, copy) => (age(copy) > age(newest) ? copy : newest), saved);
}

/**
 * The list lies with the database, whatever becomes of the disks for files. Earlier versions had it in the first folder for
 * files; it may also be lost, and without a copy the server would forget what it has on the drive as well.
 */
export function bringBackList(
  folder: string,
  paths: readonly string[],
  backups: string,
  log: (line: string) => void,
): void {
  const target = join(folder, INDEX_FILE);
  const copy = existsSync(target) ? '' : newestCopy(backups, paths);
  const saved = Object.values(readCopy(copy));
  const places = new Set([...paths, ...saved.map(({ path }) => path)]);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  for (const former of [...places].map((place) => join(place, INDEX_FILE))) {
    if (!existsSync(former) || isSame(former, target)) continue;
    const entries = new MediaIndex(former).entries;
    // It is older where the operator has copied its folder back.
    if (lastChangeIn([...entries.values()]) >= lastChangeIn(existsSync(target) ? entriesIn(target) : saved)) {
      writeFileAtomic(target, JSON.stringify(Object.fromEntries(entries)));
      log(`список файлов перенесён в ${folder}, прежний: ${former}`);
    }
    for (const name of [former, `${former}.log`]) if (existsSync(name)) renameSync(name, `${name}.previous`);
  }
  if (!copy || saved.length === 0 || hasList(folder, saved)) return;
  log(`⚠ в ${folder} нет списка файлов: он взят из ${copy}`);
  restoreList(copy, folder, paths, log);
}
