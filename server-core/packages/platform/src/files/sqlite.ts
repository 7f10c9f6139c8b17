/** Opens SQLite databases with the settings that all programs here use. */
import { chmodSync, chownSync, closeSync, existsSync, openSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import type {
  DatabaseSync,
  DatabaseSyncOptions,
  SQLInputValue,
  SQLOutputValue,
  StatementResultingChanges,
  StatementSync,
} from 'node:sqlite';
import { AppError, errorMessage } from '@tarvesk/basics';
import { diskOf } from './full-disk.ts';

export type Row = Record<string, SQLOutputValue>;
export type { SQLInputValue, SQLOutputValue, StatementSync };

/** The least free room on the disk with which a database works. SQLite needs further files beside it. */
const LEAST_BYTES = 256 * 1024;

/** The waiting time is set first: the next line may already have to wait for another process. */
const PRAGMAS = `
  PRAGMA busy_timeout = 5000;
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  PRAGMA foreign_keys = OFF;
  PRAGMA secure_delete = ON;
`;

/** SQLite's code 11 is a damaged file, 26 one that is no database. The higher bytes of `errcode` give only details. */
export const isDatabaseBroken = (error: unknown): boolean => [11, 26].includes(Object(error).errcode & 0xff);

/**
 * Opens a database without the usual settings. The engine is loaded only here, so that programs without a database run
 * where it is missing.
 */
export function openSqlite(path: string, options: DatabaseSyncOptions = {}): DatabaseSync {
  return new (loadEngine().DatabaseSync)(path, options);
}

export function loadEngine(): typeof import('node:sqlite') {
  try {
    return createRequire(import.meta.url)('node:sqlite');
  } catch (cause) {
    throw new AppError(
      `Хранилищу нужна встроенная база данных Node.js: она есть с версии 22.13, рекомендуется 24 или новее, а здесь ${process.version}. Обновите Node.js на сервере (${errorMessage(cause)})`,
      { cause },
    );
  }
}

export function hasNoRoom(path: string): boolean {
  try {
    return diskOf(dirname(path)).free < LEAST_BYTES;
  } catch {
    return false;
  }
}

/**
 * Leaves an empty log beside the closed database. An operator may have copied the folder while the program ran. When he
 * copies it again, the empty log replaces the old one, which would damage his database.
 */
function leaveEmptyLog(path: string): void {
  try {
    const { uid, gid } = statSync(path);
    closeSync(openSync(`${path}-wal`, 'a', 0o600));
    chownSync(`${path}-wal`, uid, gid);
  } catch {
    // The folder is gone, or its file system has no owners. Then there may be no empty log.
  }
}

export class Database {
  readonly db: DatabaseSync;
  readonly #path: string;
  readonly #statements = new Map<string, StatementSync>();
  readonly #afterwards: (() => void)[] = [];

  /** Without a path the database is in memory. Its files can be read only by the user who runs the program. */
  constructor(path = '') {
    this.#path = path;
    if (path) {
      // An existing file is not opened here: closing it would end the locks of this process's other connections to it.
      try {
        if (!existsSync(path)) closeSync(openSync(path, 'a', 0o600));
        chmodSync(path, 0o600);
      } catch (cause) {
        const text = errorMessage(cause);
        const reason = text.startsWith('EROFS') ? 'диск доступен только для чтения' : text;
        throw new AppError(`База данных ${path} не открывается: ${reason}`, { cause });
      }
    }
    this.db = openSqlite(path || ':memory:');
    try {
      this.db.exec(PRAGMAS);
    } catch (cause) {
      this.db.close();
      // On a full disk SQLite reports a disk fault. An operator who reads that would give up a sound database.
      const reason = path && hasNoRoom(path) ? 'на диске нет места' : errorMessage(cause);
      throw new AppError(`База данных ${path} не открывается: ${reason}`, { cause });
    }
  }

  /** Prepares an SQL text once and keeps the statement. Texts that vary with their number of values go to `once`. */
  prepare(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.db.prepare(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }

  /** `run`, `get` and `all` take SQL as a template with its values: db.get`SELECT … WHERE id = ${id}`. */
  run(parts: TemplateStringsArray, ...values: SQLInputValue[]): StatementResultingChanges {
    return this.prepare(parts.join('?')).run(...values);
  }

  get(parts: TemplateStringsArray, ...values: SQLInputValue[]): Row | undefined {
    return this.prepare(parts.join('?')).get(...values);
  }

  all(parts: TemplateStringsArray, ...values: SQLInputValue[]): Row[] {
    return this.prepare(parts.join('?')).all(...values);
  }

  once(sql: string): StatementSync {
    return this.db.prepare(sql);
  }

  /** The texts prepared so far, for tests that check query plans. */
  preparedTexts(): string[] {
    return [...this.#statements.keys()];
  }

  /** Runs `work` in one transaction. If a transaction is running already, `work` becomes part of it. */
  transaction<T>(work: () => T): T {
    if (this.db.isTransaction) return work();
    // The right to write is taken at the beginning. At the first write it might be refused, if another thread has
    // written since.
    this.db.exec('BEGIN IMMEDIATE');
    let result: T;
    try {
      result = work();
      this.db.exec('COMMIT');
    } catch (error) {
      this.#afterwards.length = 0;
      try {
        this.db.exec('ROLLBACK');
      } catch {
        // SQLite has already rolled back by itself; the first error is the one that matters.
      }
      throw error;
    }
    for (const tell of this.#afterwards.splice(0)) tell();
    return result;
  }

  /** Runs `work` once the present transaction is committed, and never if it fails: nobody hears of an undone change. */
  afterwards(work: () => void): void {
    if (this.db.isTransaction) this.#afterwards.push(work);
    else work();
  }

  close(): void {
    this.#statements.clear();
    this.db.close();
    if (this.#path) leaveEmptyLog(this.#path);
  }
}
