/** The list of media files, made again from its copies. It leads to the files on the drive and on all disks. */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { readBytesIfPresent, writeFileAtomic } from '@tarvesk/platform';
import { INDEX_FILE, MediaIndex, type MediaIndexEntry, parseIndex, toBytes } from '../storage/index.ts';

const COPY = /^media-index-(\d+)\.json$/;

type List = ReadonlyMap<string, MediaIndexEntry>;

const lastChangeIn = (list: List): number =>
  list.values().reduce((last, { at, cold }) => Math.max(last, at, cold?.at ?? 0), 0);

/** One folder may have several names: links, mounts, a slash at the end. */
function isSame(file: string, other: string): boolean {
  const [one, two] = [file, other].map((path) => statSync(path, { throwIfNoEntry: false }));
  return one !== undefined && one.ino === two?.ino && one.dev === two.dev;
}

/** The copy that lies there where the list itself does not. */
export const listIn = (folder: string): List => new MediaIndex(join(folder, INDEX_FILE)).entries;

const PLACE = Buffer.from('"path":"');

/** Where files are, by the lists in `folder`. As entries these would take as much memory as the server that runs beside. */
export function placesIn(folder: string): Set<string> {
  const places = new Set<string>();
  for (const name of readdirSync(folder)) {
    const list = readFileSync(join(folder, name));
    for (let at = list.indexOf(PLACE); at >= 0; at = list.indexOf(PLACE, at)) {
      at += PLACE.length;
      places.add(list.toString('utf8', at, list.indexOf('"', at)));
    }
  }
  return places;
}

/** `copy` may be missing: then nothing was stored yet. An operator's own may end in the middle. */
const readCopy = (copy: string): List => parseIndex(readBytesIfPresent(copy)) ?? new Map();

export const isThere = (id: string, path: string): boolean => existsSync(join(path, `${id}.blob`));

/**
 * The newer one is right, but may have begun without the other: a file that is still there was not deleted. Of the drive alone
 * that can't be seen: there, what is older than the last file that both know was known to both, and deleted since.
 */
function joined(one: List, two: List): List {
  const [older, newer] = lastChangeIn(two) >= lastChangeIn(one) ? [one, two] : [two, one];
  const shared = older
    .entries()
    .reduce((last, [id, { at }]) => (newer.get(id)?.at === at ? Math.max(last, at) : last), 0);
  const left = older
    .entries()
    .filter(([id, { path, cold, at }]) => !newer.has(id) && ((cold && at > shared) || isThere(id, path)));
  return new Map([...left, ...newer]);
}

/** One list of all that are known. `paths`: the folders for files, which may have had other names. `lost`: one that is gone for good. */
export function gatherList(
  copy: List,
  folder: string,
  paths: readonly string[],
  log: (line: string) => void,
  lost?: string,
): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const places = [...new Set([folder, ...paths])].filter(existsSync);
  const known = places.reduce((list, place) => joined(list, listIn(place)), copy);
  if (known.size === 0) return;
  let missing = 0;
  const entries = [...known].flatMap(([id, entry]): [string, MediaIndexEntry][] => {
    const path = [...paths, entry.path].find((place) => isThere(id, place));
    if (path) return [[id, { ...entry, path }]];
    if (entry.cold) return [[id, { ...entry, path: folder, local: false }]];
    missing++;
    // It would take up room. Another disk may be there again later.
    return entry.path === lost ? [] : [[id, entry]];
  });
  writeFileAtomic(join(folder, INDEX_FILE), toBytes(entries));
  log(`список файлов собран в ${folder}: ${known.size}, из них нет на месте: ${missing}`);
}

export function restoreList(
  copy: string,
  folder: string,
  paths: readonly string[],
  log: (line: string) => void,
): void {
  const target = join(folder, INDEX_FILE);
  if (existsSync(target)) log(`${target}: цел, остаётся как есть`);
  else gatherList(readCopy(copy), folder, paths, log, folder);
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
  const isLost = !existsSync(target);
  const former = paths
    .map((path) => join(path, INDEX_FILE))
    .filter((file) => existsSync(file) && !isSame(file, target));
  if (!isLost && former.length === 0) return;
  const names = isLost && existsSync(backups) ? readdirSync(backups) : [];
  const times = names.flatMap((name) => Number(COPY.exec(name)?.[1]) || []);
  const newest = readCopy(join(backups, `media-index-${Math.max(...times)}.json`));
  gatherList(newest, folder, paths, log);
  for (const name of former.flatMap((file) => [file, `${file}.log`]))
    if (existsSync(name)) renameSync(name, `${name}.previous`);
}
