/** Keeps many records by id in a database of their own. A change writes one record, however many there are. */
import { existsSync, readdirSync, renameSync } from 'node:fs';
import { parse } from 'node:path';
import { errorMessage, inChunks, joinedAfresh } from '@tarvesk/basics';
import { nextTurn } from '@tarvesk/crypto/next-turn';
import { createLogSync, type LogSync } from './log-sync.ts';
import { Database, isDatabaseBroken } from './sqlite.ts';

const SOON_MS = 1000;
/** How many records are written before requests are served again. A hundred thousand may change at once. */
const WRITTEN_AT_ONCE = 1000;
const TABLE = 'CREATE TABLE IF NOT EXISTS records (id TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID';

export interface RecordTableOptions {
  readonly path: string;
  /** Called with each stored record when the program starts. */
  readonly load: (id: string, value: unknown) => void;
  /**
   * Records from the files of an earlier release, which may run again and change them. They are read again whenever
   * `mark` changes, a number made from the files. What has left the files since is deleted here, too.
   */
  readonly former?: {
    readonly mark: number;
    /** The mark that earlier releases compute for these files. */
    readonly olderMark?: number;
    readonly records: Iterable<readonly [id: string, value: unknown]>;
  };
  /** The present value of a record, to be stored; undefined for a record that is gone. */
  readonly valueOf: (id: string) => unknown;
  readonly log: (line: string) => void;
  /** The beginning of the log line about a failed write. */
  readonly failure: string;
}

export class RecordTable {
  readonly #options: RecordTableOptions;
  readonly #db: Database;
  readonly #disk: LogSync;
  /** When the records of the earlier release were taken over, in ms; 0 if there are none. */
  formerTakenAt = 0;
  #changed = new Set<string>();
  #soon: NodeJS.Timeout | undefined;

  constructor(options: RecordTableOptions) {
    this.#options = options;
    const { path, log } = options;
    try {
      this.#db = this.#open(path);
      this.#changed.clear();
    } catch (error) {
      if (!isBroken(error)) throw error;
      const aside = `${path}.damaged-${Date.now()}`;
      for (const end of ['', '-wal', '-shm']) if (existsSync(path + end)) renameSync(path + end, aside + end);
      log(`${path} не читается и отложен как ${aside}: ${errorMessage(error)}`);
      // The records that could be read from the damaged file are written into a new one.
      this.#db = this.#open(path, new Set(this.#changed));
      this.commitSoon();
    }
    this.#disk = createLogSync(path);
  }

  /** Whether a damaged file was put aside, so that records may be missing. True until the operator removes the file. */
  get isDamaged(): boolean {
    const { dir, name } = parse(this.#options.path);
    return readdirSync(dir).some((file) => file.startsWith(`${name}.`) && /\.damaged-\d+$/.test(file));
  }

  /** Notes a change. It is safe on disk once a `commit` made after this has resolved. */
  changed(id: string): void {
    this.#changed.add(id);
  }

  /**
   * Writes all changes noted so far. Calls at the same time share one write. If it fails, the next call writes the
   * changes.
   */
  readonly commit = joinedAfresh(async () => {
    const ids = this.#changed;
    if (ids.size === 0) return;
    this.#changed = new Set();
    try {
      for (const part of inChunks([...ids], WRITTEN_AT_ONCE)) {
        this.#write(this.#db, part);
        await nextTurn();
      }
      await this.#disk.reached();
    } catch (error) {
      for (const id of ids) this.#changed.add(id);
      throw error;
    }
  });

  /** Writes the noted changes within a second, for callers that don't wait for the disk. */
  commitSoon(): void {
    this.#soon ??= setTimeout(() => {
      this.#soon = undefined;
      void this.#commitOrTell();
    }, SOON_MS).unref();
  }

  async close(): Promise<void> {
    clearTimeout(this.#soon);
    if (!this.#db.db.isOpen) return;
    await this.#commitOrTell();
    this.#disk.close();
    this.#db.close();
  }

  #commitOrTell = (): Promise<void> =>
    this.commit().catch((error) => this.#options.log(this.#options.failure + errorMessage(error)));

  /** `saved` has the ids of records that were read from a damaged file. Older records don't replace them. */
  #open(path: string, saved: ReadonlySet<string> = new Set()): Database {
    const db = new Database(path);
    try {
      db.db.exec(TABLE);
      this.#readAll(db);
      this.#takeFormer(db, saved);
      return db;
    } catch (error) {
      db.close();
      throw error;
    }
  }

  #readAll(db: Database): void {
    try {
      this.#read(db, 'ASC');
    } catch (error) {
      try {
        // Reading stops at the damaged part. The records behind it are reached from the other end.
        this.#read(db, 'DESC');
      } catch {}
      throw error;
    }
  }

  #read(db: Database, order: 'ASC' | 'DESC'): void {
    for (const { id, value } of db.prepare(`SELECT id, value FROM records ORDER BY id ${order}`).iterate()) {
      // SQLite gives a row without an id when a page of the file is lost.
      if (typeof id !== 'string') throw new SyntaxError('потеряна часть файла');
      this.#take(id, JSON.parse(String(value)));
    }
  }

  #take(id: string, value: unknown): void {
    this.#options.load(id, value);
    this.#changed.add(id);
  }

  #takeFormer(db: Database, saved: ReadonlySet<string>): void {
    const { former } = this.#options;
    if (!former) {
      db.db.exec('DROP TABLE IF EXISTS former; DROP TABLE IF EXISTS taken');
      return;
    }
    db.db.exec('CREATE TABLE IF NOT EXISTS former (id TEXT PRIMARY KEY) WITHOUT ROWID');
    db.db.exec('CREATE TABLE IF NOT EXISTS taken (mark INTEGER, at INTEGER)');
    const { mark, olderMark = mark, records } = former;
    const last = db.prepare('SELECT mark, at FROM taken').get();
    const known = Number(db.prepare('PRAGMA user_version').get()?.user_version);
    const isTaken = last ? last.mark === mark : known === olderMark;
    this.formerTakenAt = isTaken && last ? Number(last.at) : Date.now();
    const gone = new Set(
      db
        .prepare('SELECT id FROM former')
        .all()
        .map(({ id }) => String(id)),
    );
    const present = new Set<string>();
    if (!isTaken) {
      this.#changed = new Set(saved);
      for (const [id, value] of records) {
        if (value) present.add(id);
        else present.delete(id);
        if (!saved.has(id)) this.#take(id, value);
      }
      for (const id of gone.difference(present)) if (!saved.has(id)) this.#take(id, undefined);
    }
    db.transaction(() => {
      if (!isTaken) {
        this.#write(db, this.#changed);
        db.db.exec('DELETE FROM former');
        for (const id of present) db.prepare('INSERT INTO former (id) VALUES (?)').run(id);
      }
      db.db.exec('DELETE FROM taken');
      db.prepare('INSERT INTO taken (mark, at) VALUES (?, ?)').run(mark, this.formerTakenAt);
      // If an update is undone, the earlier release recognises its files by this number alone.
      db.db.exec(`PRAGMA user_version = ${olderMark}`);
    });
  }

  #write(db: Database, ids: Iterable<string>): void {
    db.transaction(() => {
      for (const id of ids) {
        const value = this.#options.valueOf(id);
        if (value === undefined) db.prepare('DELETE FROM records WHERE id = ?').run(id);
        else db.prepare('REPLACE INTO records (id, value) VALUES (?, ?)').run(id, JSON.stringify(value));
      }
    });
  }
}

const isBroken = (error: unknown): boolean =>
  error instanceof SyntaxError || [error, Object(error).cause].some(isDatabaseBroken);
