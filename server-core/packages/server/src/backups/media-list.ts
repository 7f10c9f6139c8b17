/**
 * Makes the list of media files anew from its copies. Without the list the server can't find its files on the drive and
 * on its disks.
 */
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { errorMessage } from '@tarvesk/basics';
import { isDatabaseBroken, openSqlite, replaceFile, syncFolder } from '@tarvesk/platform';
import { entryIn, INDEX_COPY, INDEX_FILE, MediaIndex, type MediaIndexEntry } from '../storage/index.ts';
import { replaceByLink } from '../storage/links.ts';
import { JSON_FILE, type Listed, readJsonList } from './json-list.ts';

type Log = (line: string) => void;

/** The copies of the list that belong to snapshots. */
const COPY = /^media-index-\d+\.(?:sqlite|json)$/;
/** The endings of files that SQLite keeps beside a database. */
const BESIDE = ['-wal', '-shm'];

export const isThere = (id: string, path: string): boolean => existsSync(join(path, `${id}.blob`));

function isDatabase(file: string): boolean {
  if (!existsSync(file)) return false;
  const [list, start] = [openSync(file, 'r'), Buffer.alloc(6)];
  readSync(list, start);
  closeSync(list);
  return start.toString() === 'SQLite';
}

/** Reads all entries of a database. A damaged one is read up to the broken part, and then from the other end. */
function* readDatabase(file: string): Generator<Listed> {
  // A database without a log is not in use. It is opened as unchangeable, which also works on a read-only disk.
  const log = statSync(`${file}-wal`, { throwIfNoEntry: false });
  const list = openSqlite(log?.size ? file : `${pathToFileURL(file)}?immutable=1`);
  for (const order of ['ASC', 'DESC']) {
    try {
      const rows = list.prepare(`SELECT * FROM files ORDER BY n ${order}`).iterate();
      for (const row of rows) yield [String(row.id), entryIn(row)];
      break;
    } catch (error) {
      console.error(`${file}: ${errorMessage(error)}`);
    }
  }
  list.close();
}

const readList = (file: string): Generator<Listed> => (isDatabase(file) ? readDatabase : readJsonList)(file);

/**
 * The lists of files in a folder: that of this release or, if it is missing, its copy, and that of earlier releases.
 */
export function listsIn(folder: string): string[] {
  const own = [INDEX_FILE, INDEX_COPY].map((name) => join(folder, name)).find(existsSync);
  const former = join(folder, JSON_FILE);
  const hasFormer = existsSync(former) || existsSync(`${former}.previous`);
  return [...(own ? [own] : []), ...(hasFormer ? [former] : [])];
}

/** The folders in which files lie, by the lists in `folder`. */
export const placesIn = (folder: string): Set<string> =>
  new Set(
    listsIn(folder)
      .values()
      .flatMap(readList)
      .map(([, { path }]) => path),
  );

/** Writes a new list. It takes the old one's place once it is whole. */
function writeList(file: string, fill: (list: MediaIndex) => void): void {
  const half = `${file}.new`;
  const clear = (name: string, ends = BESIDE) => {
    for (const end of ends) rmSync(name + end, { force: true });
  };
  clear(half, ['', ...BESIDE]);
  const list = new MediaIndex(half);
  try {
    // If a crash leaves the new list half written, it is thrown away. So it may be written fast instead of safely.
    list.database.db.exec('PRAGMA journal_mode = MEMORY; PRAGMA cache_size = -200000');
    list.transaction(() => fill(list), true);
    list.close();
    clear(file);
    replaceFile(half, file);
    syncFolder(dirname(file));
  } finally {
    list.close();
    clear(half, ['', ...BESIDE]);
  }
}

const lastChangeIn = (file: string): number =>
  readList(file).reduce((last, [, { at, cold }]) => Math.max(last, at, cold?.at ?? 0), 0);

/** When the newest file was stored that is in both lists. */
const lastSharedBy = (all: MediaIndex, file: string): number =>
  readList(file).reduce((last, [id, { at }]) => (all.get(id)?.at === at ? Math.max(last, at) : last), 0);

interface Gathering {
  /** A damaged list, of which only a part may be readable. The copies have the rest. */
  damaged?: string | undefined;
  /** A folder for files that is gone for good. */
  lost?: string | undefined;
  /** Fetches a missing file from elsewhere, and gives the folder where it lies now. */
  bring?: (id: string, entry: MediaIndexEntry) => string | undefined;
}

/**
 * Writes one list of all known files into `folder`. It is made from `copies`, and from the lists in `folder` and in
 * `paths`, the folders for files.
 *
 * The newest list may lack files that only an older one names. Such a file is taken if it still lies on a disk. One
 * that is on the drive alone is taken if it is newer than all files that both lists have. An older one has been
 * deleted.
 */
export function gatherList(
  copies: readonly string[],
  folder: string,
  paths: readonly string[],
  log: Log,
  { damaged, lost, bring = () => undefined }: Gathering = {},
): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const files = [...new Set([...[folder, ...paths].flatMap(listsIn), ...copies])];
  if (files.length === 0) return;
  const changes = new Map(files.map((file) => [file, file === damaged ? Infinity : lastChangeIn(file)]));
  files.sort((one, two) => (changes.get(two) ?? 0) - (changes.get(one) ?? 0));
  let known = 0;
  const missing = new Set<string>();
  writeList(join(folder, INDEX_FILE), (all) => {
    for (const file of files) {
      const takesAll = known === 0 || (damaged !== undefined && copies.includes(file));
      const shared = takesAll ? 0 : lastSharedBy(all, file);
      for (const [id, entry] of readList(file)) {
        const newer = all.get(id);
        // An earlier release may have run in between. Its list doesn't know which files had moved to the drive, so the
        // older list tells that.
        const hasMoved = newer?.at === entry.at && !newer.cold && entry.cold && missing.has(id);
        if (newer && !hasMoved) continue;
        const present = [...paths, entry.path].find((place) => isThere(id, place));
        const path = present ?? (entry.local === false ? undefined : bring(id, entry));
        if (!takesAll && !path && !hasMoved && !(entry.cold && entry.at > shared)) continue;
        known++;
        if (path) all.set(id, { ...entry, path });
        else if (entry.cold) all.set(id, { ...entry, path: folder, local: false });
        else {
          missing.add(id);
          // A file that is missing stays in the list, since its disk may be there again later. In a folder that is lost
          // for good it would only count as taking up room.
          if (entry.path !== lost) all.set(id, entry);
        }
      }
    }
  });
  log(`список файлов собран в ${folder}: ${known}, из них нет на месте: ${missing.size}`);
}

export function restoreList(copy: string, folder: string, paths: readonly string[], log: Log): void {
  const present = [INDEX_FILE, JSON_FILE].map((name) => join(folder, name)).find(existsSync);
  if (present) log(`${present}: цел, остаётся как есть`);
  else gatherList([copy], folder, paths, log, { lost: folder });
}

/** Whether two paths lead to one file. Links and mounts can give a folder several names. */
function isSame(file: string, other: string): boolean {
  const [one, two] = [file, other].map((path) => statSync(path, { throwIfNoEntry: false }));
  return one !== undefined && one.ino === two?.ino && one.dev === two.dev;
}

function isDamaged(list: string): boolean {
  if (!existsSync(list)) return false;
  let database: ReturnType<typeof openSqlite> | undefined;
  try {
    database = openSqlite(list);
    // Some crashes leave an empty file, in which SQLite finds nothing wrong. So its table is looked for as well.
    const hasFiles = "EXISTS (SELECT 1 FROM sqlite_schema WHERE name = 'files')";
    const found = database.prepare(
      `SELECT quick_check = 'ok' AND ${hasFiles} AS isWhole FROM pragma_quick_check`,
    );
    return !found.get()?.isWhole;
  } catch (error) {
    // Other faults, such as a full disk, are reported when the server opens the list.
    return isDatabaseBroken(error);
  } finally {
    database?.close();
  }
}

/**
 * Brings the list of media files into `folder`, beside the database. Earlier releases kept it elsewhere. If it is lost
 * or damaged, it is made anew from the newest snapshot, or the server would forget all that it has on the drive.
 */
export function bringBackList(folder: string, paths: readonly string[], backups: string, log: Log): void {
  const [list, own] = [join(folder, INDEX_FILE), join(folder, JSON_FILE)];
  const isBroken = isDamaged(list);
  if (isBroken) {
    const aside = `${list}.damaged-${Date.now()}`;
    replaceByLink(list, aside);
    log(`⚠ ${list} повреждён и отложен как ${aside}`);
  }
  const isLost = isBroken || !existsSync(list);
  const former = [folder, ...paths]
    .flatMap((place) => [join(place, JSON_FILE), join(place, INDEX_FILE)])
    .filter((file) => existsSync(file) && !isSame(file, list));
  if (!isLost && former.length === 0) return;
  if (!existsSync(list) && former.length > 0 && former.every((file) => isSame(file, own))) {
    writeList(list, (all) => {
      for (const [id, entry] of readList(own)) all.set(id, entry);
    });
  } else {
    const others = isLost && !existsSync(own) && existsSync(backups) ? readdirSync(backups) : [];
    const copies = others.filter((name) => COPY.test(name)).sort();
    const newest = copies.slice(-1).map((name) => join(backups, name));
    gatherList(newest, folder, paths, log, { damaged: isBroken ? list : undefined });
  }
  for (const file of former)
    for (const name of [file, `${file}.log`]) if (existsSync(name)) renameSync(name, `${name}.previous`);
}
