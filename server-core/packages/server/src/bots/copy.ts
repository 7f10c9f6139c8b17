/** Puts the bots and their keys into each copy of the server's database. Nothing else could bring them back. */
import {
  closeSync,
  existsSync,
  fdatasyncSync,
  fsyncSync,
  openSync,
  readdirSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { errorMessage } from '@tarvesk/basics';
import { copyDatabase, openSqlite } from '@tarvesk/platform';

export const BOTS_FILE = 'botapi.sqlite';

const PIECE = 1024 ** 2;

/**
 * Adds the bots to a snapshot. If they can't be copied, the bots of the earlier snapshot `before` are added, and the
 * error is thrown.
 */
export async function addBots(snapshot: string, bots: string, before?: string): Promise<void> {
  if (!existsSync(bots)) return;
  const copy = `${snapshot}-bots`;
  try {
    await copyDatabase(bots, copy);
    packBots(snapshot, copy);
  } catch (error) {
    if (before && takeBots(before, copy)) packBots(snapshot, copy);
    throw error;
  } finally {
    rmSync(copy, { force: true });
  }
}

function packBots(snapshot: string, copy: string): void {
  const database = openSqlite(snapshot);
  try {
    database.exec('BEGIN; DROP TABLE IF EXISTS bots_copy');
    database.exec('CREATE TABLE bots_copy (n INTEGER PRIMARY KEY, piece BLOB NOT NULL)');
    const add = database.prepare('INSERT INTO bots_copy (piece) VALUES (?)');
    const buffer = new Uint8Array(PIECE);
    const [file, written] = [openSync(copy, 'r'), openSync(snapshot, 'r+')];
    try {
      for (let n = readSync(file, buffer); n > 0; n = readSync(file, buffer)) {
        add.run(buffer.subarray(0, n));
        fdatasyncSync(written);
      }
    } finally {
      closeSync(file);
      closeSync(written);
    }
    database.exec('COMMIT');
  } finally {
    database.close();
  }
}

/** Writes the bots that a copy of the database contains into the file `bots`. False if it contains none. */
function takeBots(snapshot: string, bots: string): boolean {
  const database = openSqlite(snapshot, { readOnly: true });
  try {
    if (!database.prepare("SELECT 1 FROM sqlite_schema WHERE name = 'bots_copy'").get()) return false;
    const file = openSync(`${bots}.restored`, 'w', 0o600);
    try {
      const pieces = database.prepare('SELECT piece FROM bots_copy ORDER BY n').iterate();
      for (const { piece } of pieces) writeFileSync(file, piece as Uint8Array);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    // The lost database may have left its SQLite log behind. SQLite would apply that log to the restored database, and
    // damage it.
    rmSync(`${bots}-wal`, { force: true });
    renameSync(`${bots}.restored`, bots);
    return true;
  } finally {
    database.close();
  }
}

/** Moves the bots from a restored database into the file `bots`. If that file exists already, it stays as it is. */
export function unpackBots(restored: string, bots: string): void {
  if (!existsSync(bots)) takeBots(restored, bots);
  const database = openSqlite(restored);
  try {
    database.exec('DROP TABLE IF EXISTS bots_copy');
  } finally {
    database.close();
  }
}

/**
 * Restores lost bots from the latest snapshot that has some. Otherwise their names would stay taken, and their programs
 * silent.
 */
export function bringBackBots(backups: string, bots: string, log: (line: string) => void): void {
  if (existsSync(bots) || !existsSync(backups)) return;
  const snapshots = readdirSync(backups).filter((name) => /^store-\d+\.db$/.test(name));
  for (const name of snapshots.sort().reverse()) {
    try {
      if (!takeBots(join(backups, name), bots)) continue;
      log(`⚠ ${bots} не было: боты взяты из снимка`);
      return;
    } catch (error) {
      log(`боты не взяты из снимка ${name}: ${errorMessage(error)}`);
    }
  }
}
