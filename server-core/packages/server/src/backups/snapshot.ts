/** Makes snapshots on the server's own disk: copies of the database, each with the list of media files. */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, renameSync, statSync } from 'node:fs';
import { copyFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { AppError } from '@tarvesk/basics';
import { diskOf } from '@tarvesk/platform';
import type { StorageManager } from '../storage/index.ts';
import type { Store } from '../store/index.ts';
import type { CopyNews, CopyTask } from './backup-process.ts';

/**
 * How many snapshots are kept. One is made every hour, so they reach back a day. `docs/operators.md` names both
 * figures.
 */
const KEPT_SNAPSHOTS = 24;
/**
 * A snapshot is given up after ten minutes without progress. A slow disk gets more time: as long as it takes to read
 * the database once.
 */
const SILENT_MS = 600_000;
const LEAST_BYTES_A_MS = 1000;
/** How much room a snapshot must leave for messages. With less, no snapshot is made. */
const LEAST_LEFT = 16 * 1024 * 1024;
const NAME = /^store-(\d+)\.db$/;
const UNFINISHED = /^\.tmp-\d+\.db/;

export interface Snapshot {
  file: string;
  /** When the snapshot was begun. */
  at: number;
  bytes: number;
}

export interface NewSnapshot extends Snapshot {
  /** What could not be copied this time. Null when everything was. */
  damage: string | null;
}

/**
 * Copies in a process of its own. A thread that reads a large database can't be interrupted, and would keep the
 * server from ending for minutes.
 */
function copyInProcess(
  task: CopyTask,
  signal: AbortSignal,
): Promise<Exclude<CopyNews, null | { error: string }>> {
  return new Promise((done, fail) => {
    const script = fileURLToPath(new URL('backup-process.ts', import.meta.url));
    const copier = spawn(process.execPath, [script, JSON.stringify(task)], {
      stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      windowsHide: true,
      signal,
      killSignal: 'SIGKILL',
    });
    const timer = setTimeout(
      () => {
        copier.kill('SIGKILL');
        fail(new AppError('снимок базы: таймаут'));
      },
      SILENT_MS + statSync(task.database.src).size / LEAST_BYTES_A_MS,
    );
    copier.once('error', fail);
    // The process has ended. That counts as a failure, unless its result came before.
    copier.once('disconnect', () => {
      clearTimeout(timer);
      fail(new AppError('снимок базы прерван'));
    });
    copier.on('message', (news: CopyNews) => {
      if (news === null) timer.refresh();
      else if ('error' in news) fail(new AppError(news.error));
      else done(news);
    });
    copier.unref();
    copier.channel?.unref();
  });
}

async function replaceCopy(from: string, to: string): Promise<void> {
  await copyFile(from, `${to}.new`);
  await rename(`${to}.new`, to);
}

interface SnapshotNeeds {
  store: Pick<Store, 'dbPath'>;
  storage: Pick<StorageManager, 'indexCopy'> & { index: Pick<StorageManager['index'], 'file'> };
  dir: string;
  now: () => number;
  disk?: typeof diskOf;
}

export function createSnapshots(needs: SnapshotNeeds) {
  const { store, storage, dir, now, disk = diskOf } = needs;
  const ending = new AbortController();
  const indexFile = (at: number): string => join(dir, `media-index-${at}.sqlite`);

  function names(): string[] {
    return existsSync(dir) ? readdirSync(dir) : [];
  }

  /** All snapshots, the newest first. */
  function list(): Snapshot[] {
    const found = names().flatMap((name) => {
      const at = NAME.exec(name)?.[1];
      const file = join(dir, name);
      const { size } = (at && statSync(file, { throwIfNoEntry: false })) || {};
      return at && size !== undefined ? [{ file, at: Number(at), bytes: size }] : [];
    });
    // Snapshots from the future were made while the clock was wrong. They count as the oldest, or each new one would
    // be deleted at once.
    const isOfFuture = ({ at }: Snapshot) => Number(at > now());
    return found.sort((a, b) => isOfFuture(a) - isOfFuture(b) || b.at - a.at);
  }

  /** Deletes a file. If that fails, the next snapshot tries again. */
  const remove = (file: string): Promise<void> => rm(file, { force: true }).catch(() => {});

  async function drop(old: Snapshot): Promise<void> {
    await remove(old.file);
    // Earlier releases wrote the list as JSON.
    for (const end of ['sqlite', 'json']) await remove(join(dir, `media-index-${old.at}.${end}`));
  }

  const sizeOf = (...files: string[]): number =>
    files.reduce((sum, file) => sum + (statSync(file, { throwIfNoEntry: false })?.size ?? 0), 0);

  /**
   * Deletes old snapshots to make room for copies of `files`, until a tenth of the disk stays free for new media. None
   * is deleted if all of them are too small to help, and the newest one is always kept.
   */
  async function makeRoom(...files: string[]): Promise<void> {
    const size = sizeOf(...files);
    const old = list().slice(1);
    const usuallyLeft = disk(dir).total / 10;
    let { free } = disk(dir);
    const most = old.reduce((sum, { file, at }) => sum + sizeOf(file, indexFile(at)), free);
    if (most < size + LEAST_LEFT) throw new AppError('на диске мало места для снимка');
    for (const oldest of old.reverse()) {
      if (free >= size + usuallyLeft) return;
      await drop(oldest);
      free = disk(dir).free;
    }
  }

  async function copy(at: number, database: CopyTask['database']) {
    const dst = join(dir, `.tmp-${at}.db-index`);
    const before = list()
      .map((snapshot) => indexFile(snapshot.at))
      .find(existsSync);
    const task = { database, list: { src: storage.index.file, dst, before } };
    try {
      const done = await copyInProcess(task, ending.signal);
      // A second copy of the list lies in another folder for media, whose disk may be missing. The snapshot goes on
      // without it.
      if (storage.indexCopy) await replaceCopy(dst, storage.indexCopy).catch(() => {});
      if (existsSync(dst)) renameSync(dst, indexFile(at));
      return done;
    } finally {
      await remove(dst);
    }
  }

  return {
    dir,
    list,
    /** Stops the snapshot that is being made, and begins no new one. */
    stop: () => ending.abort(),
    /** The copy of the list of files that belongs to a snapshot. */
    indexOf: ({ at }: Pick<Snapshot, 'at'>): string | null =>
      existsSync(indexFile(at)) ? indexFile(at) : null,

    async make(): Promise<NewSnapshot> {
      mkdirSync(dir, { recursive: true, mode: 0o700 });
      // Only one snapshot is made at a time, so unfinished ones were left by a crash.
      for (const name of names()) if (UNFINISHED.test(name)) await remove(join(dir, name));
      await makeRoom(store.dbPath, storage.index.file);
      const at = now();
      const [temporary, file] = [join(dir, `.tmp-${at}.db`), join(dir, `store-${at}.db`)];
      try {
        const { bytes, damage } = await copy(at, {
          src: store.dbPath,
          dst: temporary,
          before: list()[0]?.file,
        });
        renameSync(temporary, file);
        for (const old of list().slice(KEPT_SNAPSHOTS)) await drop(old);
        return { file, at, bytes, damage };
      } catch (error) {
        await remove(temporary);
        await remove(indexFile(at));
        throw error;
      }
    },
  };
}
