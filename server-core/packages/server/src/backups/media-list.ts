/** The list of media files, made again from its copies. It leads to the files on the drive and on all disks. */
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

/** Those that belong to snapshots. */
const COPY = /^media-index-\d+\.(?:sqlite|json)$/;
/** What may lie beside a database belongs to it. */
const BESIDE = ['-wal', '-shm'];

export const isThere = (id: string, path: string): boolean => existsSync(join(path, `${id}.blob`));

function isDatabase(file: string): boolean {
  if (!existsSync(file)) return false;
  const [list, start] = [openSync(file, 'r'), Buffer.alloc(6)];
  readSync(list, start);
  closeSync(list);
  return start.toString() === 'SQLite';
}

/** Of a damaged one as much as can be read: what lies behind the broken part is reached from the other end. */
function* readDatabase(file: string): Generator<Listed> {
  // With nothing in a log nobody writes to it, and it may lie on a disk that is read-only.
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

/** The list that lies there, or else its copy, and that of earlier releases. */
export function listsIn(folder: string): string[] {
  const own = [INDEX_FILE, INDEX_COPY].map((name) => join(folder, name)).find(existsSync);
  const former = join(folder, JSON_FILE);
  const hasFormer = existsSync(former) || existsSync(`${former}.previous`);
  return [...(own ? [own] : []), ...(hasFormer ? [former] : [])];
}

/** Where files are, by the lists in `folder`. */
export const placesIn = (folder: string): Set<string> =>
  new Set(
    listsIn(folder)
      .values()
      .flatMap(readList)
      .map(([, { path }]) => path),
  );

/** In the place of what is there, once it is whole. */
function writeList(file: string, fill: (list: MediaIndex) => void): void {
  const half = `${file}.new`;
  const clear = (name: string, ends = BESIDE) => {
    for (const end of ends) rmSync(name + end, { force: true });
  };
  clear(half, ['', ...BESIDE]);
  const list = new MediaIndex(half);
  try {
    // Of a half one nothing is needed.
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

/** When the last file was stored that both know. */
const lastSharedBy = (all: MediaIndex, file: string): number =>
  readList(file).reduce((last, [id, { at }]) => (all.get(id)?.at === at ? Math.max(last, at) : last), 0);

interface Gathering {
  /** Of this list only a part may be left: the copies have the rest. */
  damaged?: string | undefined;
  /** A folder for files that is gone for good. */
  lost?: string | undefined;
  /** Looks for a file elsewhere, and gives the folder where it is now. */
  bring?: (id: string, entry: MediaIndexEntry) => string | undefined;
}

/**
 * One list of all files that are known, in `folder`: from `copies`, and from what lies there and in `paths`, the folders for files,
 * which may have had other names. The newest list is right, but may have begun without the others: a file that is still there was not
 * deleted. Of the drive alone that can't be seen: there, what is older than the last file that both know was known to both, and
 * deleted since.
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
        // A release before this one that was back for a while doesn't know what had moved to the drive.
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
          // It would take up room. Another disk may be there again later.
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

/** One folder may have several names: links, mounts, a slash at the end. */
function isSame(file: string, other: string): boolean {
  const [one, two] = [file, other].map((path) => statSync(path, { throwIfNoEntry: false }));
  return one !== undefined && one.ino === two?.ino && one.dev === two.dev;
}

function isDamaged(list: string): boolean {
  if (!existsSync(list)) return false;
  let database: ReturnType<typeof openSqlite> | undefined;
  try {
    database = openSqlite(list);
    // Of some crashes and copies an empty file is left, in which nothing is wrong.
    const hasFiles = "EXISTS (SELECT 1 FROM sqlite_schema WHERE name = 'files')";
    const found = database.prepare(
      `SELECT quick_check = 'ok' AND ${hasFiles} AS isWhole FROM pragma_quick_check`,
    );
    return !found.get()?.isWhole;
  } catch (error) {
    // Whatever else is wrong, such as a full disk, is told when the server opens it.
    return isDatabaseBroken(error);
  } finally {
    database?.close();
  }
}

/**
 * The list lies with the database, whatever becomes of the disks for files. Earlier releases had another one, also in the first folder
 * for files; it may also be lost, and without a copy the server would forget what it has on the drive as well.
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
