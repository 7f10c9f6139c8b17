/** An operator's own copies of the whole server: a folder for each day, on another disk. */
import { spawnSync } from 'node:child_process';
import {
  chownSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { AppError, DAY_MS, errorMessage } from '@tarvesk/basics';
import { copyDatabase, isDiskFull, lockDataFolder } from '@tarvesk/platform';
import { addBots, BOTS_FILE } from '../bots/copy.ts';
import type { Config } from '../config/index.ts';
import { identityFileIn } from '../identity.ts';
import { databaseOf, dataFolder, mediaFolders } from '../runtime/settings.ts';
import { INDEX_FILE } from '../storage/index.ts';
import { gatherList, isThere, listsIn, placesIn } from './media-list.ts';

/** Its name in a copy, whatever the settings call it. */
export const DATABASE = 'store.sqlite';
/** Without a date: it is not whole. */
const UNFINISHED = 'unfinished';
const NAME = /^20\d\d-\d\d-\d\d-\d{6}$/;
const KEPT_MS = 7 * DAY_MS;
/** Files that wait together for the disk: one by one takes several times as long. */
const FILES_TOGETHER = 200;

const mediaIn = (folder: string): string => join(folder, 'media');

/** By the operator's clock: he looks for the copy of today. */
function nameAt(ms: number): string {
  const local = new Date(ms - new Date(ms).getTimezoneOffset() * 60_000).toISOString();
  return local.slice(0, 19).replace('T', '-').replaceAll(':', '');
}

/**
 * A file that goes meanwhile is no fault; one that can't be read is. What stands at `to` is whole, and belongs to whom the folder
 * does: a disk for copies may know no other owner, and another machine has other numbers.
 */
function copyFile(from: string, to: string): void {
  const half = `${to}.new`;
  try {
    copyFileSync(from, half);
    const { uid, gid } = statSync(dirname(to));
    chownSync(half, uid, gid);
    renameSync(half, to);
  } catch (error) {
    rmSync(half, { force: true });
    if (statSync(from, { throwIfNoEntry: false })) throw error;
  }
}

/** What can't be read is as in the copy before: a disk that begins to fail must not end all copies. */
function copyBlob(from: string, to: string, former: string): void {
  try {
    copyFile(from, to);
  } catch (error) {
    if (isDiskFull(error)) throw error;
    const isSaved = existsSync(former);
    if (isSaved) copyFile(former, to);
    console.error(`${from}: ${errorMessage(error)}${isSaved ? ' (взят из прежней копии)' : ''}`);
  }
}

/** One that is damaged is as in the copy before: it must not end all copies. */
async function copyList(from: string, to: string, former: string): Promise<void> {
  try {
    await copyDatabase(from, to);
  } catch (error) {
    if (isDiskFull(error) || !existsSync(from)) throw error;
    rmSync(to, { force: true });
    copyFile(former, to);
    console.error(`список файлов взят из прежней копии: ${errorMessage(error)}`);
  }
}

async function copyServer(cfg: Config, copy: string, former: string): Promise<void> {
  const folder = dataFolder(cfg);
  await copyDatabase(databaseOf(cfg), join(copy, DATABASE));
  const bots = join(folder, BOTS_FILE);
  try {
    if (existsSync(bots)) await copyDatabase(bots, join(copy, BOTS_FILE));
  } catch (error) {
    // As in a snapshot: damaged bots end no copies, nor may the operator take the server's database for damaged.
    rmSync(join(copy, BOTS_FILE), { force: true });
    console.error(`боты не скопированы: ${errorMessage(error)}`);
  }
  copyFile(identityFileIn(folder), identityFileIn(copy));

  const [media, copied] = [mediaIn(folder), mediaIn(copy)];
  mkdirSync(copied, { mode: 0o700 });
  // An administrator may have added some, and files also stay in those that nobody names any more.
  const present = [...placesIn(media)].filter((path) => statSync(path, { throwIfNoEntry: false }));
  for (const path of new Set([media, ...mediaFolders(cfg, []), ...present].map((name) => resolve(name)))) {
    const within = path === resolve(media) ? 'media' : path;
    const target = join(copy, within);
    mkdirSync(target, { recursive: true, mode: 0o700 });
    // No begun uploads: of what came later, their senders would believe that it is there.
    for (const name of readdirSync(path))
      if (name.endsWith('.blob')) copyBlob(join(path, name), join(target, name), join(former, within, name));
  }
  // At last where the files are now.
  await copyList(join(media, INDEX_FILE), join(copied, INDEX_FILE), join(mediaIn(former), INDEX_FILE));
}

/** `disk` has to be mounted: else the copies would go on to the server's own disk, and be lost with it. */
export async function saveCopy(cfg: Config, disk: string): Promise<void> {
  if (spawnSync('mountpoint', ['-q', disk]).status !== 0) throw new AppError(`${disk}: диск не подключён`);
  const unlock = lockDataFolder(disk);
  const unfinished = join(disk, UNFINISHED);
  const clear = () => rmSync(unfinished, { recursive: true, force: true });
  try {
    clear();
    const copies = readdirSync(disk).filter((name) => NAME.test(name));
    const old = copies.sort().filter((name) => name < nameAt(Date.now() - KEPT_MS));
    // Before the new copy: on a full disk there would never be another. One stays, however long none succeeds.
    for (const name of old.slice(0, -1)) {
      renameSync(join(disk, name), unfinished);
      clear();
    }
    mkdirSync(unfinished, { mode: 0o700 });
    await copyServer(cfg, unfinished, join(disk, copies.at(-1) ?? UNFINISHED));
    // A power cut must not leave a date without the files.
    if (spawnSync('sync', ['-f', unfinished]).status !== 0) throw new AppError(`${disk}: диск не сохраняет`);
    renameSync(unfinished, join(disk, nameAt(Date.now())));
  } finally {
    clear();
    unlock();
  }
}

/** The keys if there are none, and database and bots in one file, as in a snapshot. */
export async function bringDatabase(copy: string, database: string, folder: string): Promise<void> {
  // First: with them alone no server starts, should this end early.
  if (!existsSync(identityFileIn(folder))) copyFile(identityFileIn(copy), identityFileIn(folder));
  // It may also be a database that was put aside, with its log.
  for (const end of ['', '-wal']) copyFile(join(copy, DATABASE + end), database + end);
  await addBots(database, join(copy, BOTS_FILE));
}

/** Files that are there stay. Those that were deleted since the copy come back, as do the messages that name them. */
export function bringFilesOf(copy: string, cfg: Config, log: (line: string) => void): void {
  const media = mediaIn(dataFolder(cfg));
  const paths = mediaFolders(cfg, []);
  for (const path of [media, ...paths]) mkdirSync(path, { recursive: true, mode: 0o700 });
  const isListLost = listsIn(media).length === 0;
  const saved = [mediaIn(copy), ...[...placesIn(mediaIn(copy))].map((path) => join(copy, path))];
  const coming: string[] = [];
  /** Safe before they get their names: a power cut would leave empty ones, which the next restore takes for those that are there. */
  function arrive(): void {
    const files = coming.splice(0);
    for (const file of files) writeFileSync(`${file}.new`, '', { flag: 'r+', flush: true });
    for (const file of files) renameSync(`${file}.new`, file);
  }
  function bring(id: string, { path }: { path: string }): string | undefined {
    const from = saved.find((place) => isThere(id, place));
    if (!from) return undefined;
    // On another machine its disk may have another name.
    const to = existsSync(path) ? path : (paths[0] ?? media);
    const file = join(to, `${id}.blob`);
    copyFile(join(from, `${id}.blob`), `${file}.new`);
    if (coming.push(file) === FILES_TOGETHER) arrive();
    return to;
  }
  try {
    gatherList(listsIn(mediaIn(copy)), media, paths, log, { lost: isListLost ? media : undefined, bring });
  } finally {
    arrive();
  }
}
