/**
 * Copies the whole server to another disk, for operators who keep copies of their own. Each copy is a folder named by
 * its date.
 */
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

/** The database's name in each copy, whatever name the settings give it. */
export const DATABASE = 'store.sqlite';
/** The folder in which a copy is made. It is named by its date once the copy is complete. */
const UNFINISHED = 'unfinished';
const NAME = /^20\d\d-\d\d-\d\d-\d{6}$/;
const KEPT_MS = 7 * DAY_MS;
/**
 * How many restored files are copied before they are flushed to the disk. Flushing after each file takes several times
 * as long.
 */
const FILES_TOGETHER = 200;

const mediaIn = (folder: string): string => join(folder, 'media');

/** The name of a copy: date and time on the operator's clock. */
function nameAt(ms: number): string {
  const local = new Date(ms - new Date(ms).getTimezoneOffset() * 60_000).toISOString();
  return local.slice(0, 19).replace('T', '-').replaceAll(':', '');
}

/**
 * Copies a file under a temporary name first, so that a crash leaves no half file at `to`. The copy belongs to the
 * owner of its folder, since another machine may not know the owner of `from`. A source file that is deleted during the
 * copy is no error.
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

/**
 * Copies a media file. If it can't be read, the previous copy's file is used, so that a failing disk doesn't stop all
 * copies.
 */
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

/**
 * Copies the list of media files. If it is damaged, the previous copy's list is used, so that copies can still be made.
 */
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
    // If the bots' database is damaged, the copy is made without it. An error here would make the operator believe that
    // the server's own database is damaged.
    rmSync(join(copy, BOTS_FILE), { force: true });
    console.error(`боты не скопированы: ${errorMessage(error)}`);
  }
  copyFile(identityFileIn(folder), identityFileIn(copy));

  const [media, copied] = [mediaIn(folder), mediaIn(copy)];
  mkdirSync(copied, { mode: 0o700 });
  // Media files also lie in folders that an administrator has added, and in folders that the settings no longer name.
  const present = [...placesIn(media)].filter((path) => statSync(path, { throwIfNoEntry: false }));
  for (const path of new Set([media, ...mediaFolders(cfg, []), ...present].map((name) => resolve(name)))) {
    const within = path === resolve(media) ? 'media' : path;
    const target = join(copy, within);
    mkdirSync(target, { recursive: true, mode: 0o700 });
    // Unfinished uploads are not copied. After a restore, the sender's app would believe that the missing part has
    // arrived.
    for (const name of readdirSync(path))
      if (name.endsWith('.blob')) copyBlob(join(path, name), join(target, name), join(former, within, name));
  }
  // The list of files is copied last, so that it says where the files are now.
  await copyList(join(media, INDEX_FILE), join(copied, INDEX_FILE), join(mediaIn(former), INDEX_FILE));
}

/**
 * Copies the server to `disk`. Fails when no disk is mounted there: the copies would lie on the server's own disk, and
 * be lost with it.
 */
export async function saveCopy(cfg: Config, disk: string): Promise<void> {
  if (spawnSync('mountpoint', ['-q', disk]).status !== 0) throw new AppError(`${disk}: диск не подключён`);
  const unlock = lockDataFolder(disk);
  const unfinished = join(disk, UNFINISHED);
  const clear = () => rmSync(unfinished, { recursive: true, force: true });
  try {
    clear();
    const copies = readdirSync(disk).filter((name) => NAME.test(name));
    const old = copies.sort().filter((name) => name < nameAt(Date.now() - KEPT_MS));
    // Copies older than a week are deleted before the new one is made, or a full disk would never take another. The
    // newest of them stays, in case no new copy succeeds.
    for (const name of old.slice(0, -1)) {
      renameSync(join(disk, name), unfinished);
      clear();
    }
    mkdirSync(unfinished, { mode: 0o700 });
    await copyServer(cfg, unfinished, join(disk, copies.at(-1) ?? UNFINISHED));
    // The copy gets its date only once all its files are on the disk. Otherwise a power cut could leave a dated copy
    // that lacks some.
    if (spawnSync('sync', ['-f', unfinished]).status !== 0) throw new AppError(`${disk}: диск не сохраняет`);
    renameSync(unfinished, join(disk, nameAt(Date.now())));
  } finally {
    clear();
    unlock();
  }
}

/**
 * Restores the database from a copy, together with its bots. The server's keys are restored only if the server has
 * none.
 */
export async function bringDatabase(copy: string, database: string, folder: string): Promise<void> {
  // The keys come first. If the restore is interrupted after them, the server finds keys without a database, and
  // refuses to start.
  if (!existsSync(identityFileIn(folder))) copyFile(identityFileIn(copy), identityFileIn(folder));
  // `copy` may also be a database that an earlier restore has put aside, together with its SQLite log.
  for (const end of ['', '-wal']) copyFile(join(copy, DATABASE + end), database + end);
  await addBots(database, join(copy, BOTS_FILE));
}

/**
 * Restores the media files from a copy. Files that are still here stay as they are. Files that were deleted after the
 * copy was made come back, like the messages that name them.
 */
export function bringFilesOf(copy: string, cfg: Config, log: (line: string) => void): void {
  const media = mediaIn(dataFolder(cfg));
  const paths = mediaFolders(cfg, []);
  for (const path of [media, ...paths]) mkdirSync(path, { recursive: true, mode: 0o700 });
  const isListLost = listsIn(media).length === 0;
  const saved = [mediaIn(copy), ...[...placesIn(mediaIn(copy))].map((path) => join(copy, path))];
  const coming: string[] = [];
  /**
   * Gives the copied files their final names once they are flushed to the disk. After a power cut, the next restore
   * would otherwise take empty files for whole ones.
   */
  function arrive(): void {
    const files = coming.splice(0);
    for (const file of files) writeFileSync(`${file}.new`, '', { flag: 'r+', flush: true });
    for (const file of files) renameSync(`${file}.new`, file);
  }
  function bring(id: string, { path }: { path: string }): string | undefined {
    const from = saved.find((place) => isThere(id, place));
    if (!from) return undefined;
    // This machine may lack the folder in which the file lay. The file then goes to the first media folder.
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
