/** Opening a SQLite database with the settings that every program here uses. */
import { chmodSync, closeSync, openSync } from 'node:fs';
import { DatabaseSync, type SQLInputValue, type SQLOutputValue, type StatementSync } from 'node:sqlite';

export type Row = Record<string, SQLOutputValue>;
export type { SQLInputValue, SQLOutputValue, StatementSync };

const PRAGMAS = `
  PRAGMA journal_mode = WAL;
  PRAGMA synchronous = NORMAL;
  PRAGMA foreign_keys = OFF;
  PRAGMA busy_timeout = 5000;
  PRAGMA secure_delete = ON;
`;

export class Database {
  readonly db: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();

  /** No path opens a database in memory. The file is readable by its owner only, as are the files beside it. */
  constructor(path?: string) {
    if (path) {
      closeSync(openSync(path, 'a', 0o600));
      chmodSync(path, 0o600);
    }
    this.db = new DatabaseSync(path || ':memory:');
    this.db.exec(PRAGMAS);
  }

  /** The statement for this text, prepared once. Texts that vary with their number of values go to `once`. */
  prepare(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.db.prepare(sql);
      this.#statements.set(sql, statement);
    }
    return statement;
  }

  once(sql: string): StatementSync {
    return this.db.prepare(sql);
  }

  /** The texts prepared so far, for tests that check query plans. */
  preparedTexts(): string[] {
    return [...this.#statements.keys()];
  }

  /** Runs `work` in one transaction. Called inside a running one, `work` becomes part of that. */
  transaction<T>(work: () => T): T {
    if (this.db.isTransaction) return work();
    this.db.exec('BEGIN');
    try {
      const result = work();
      this.db.exec('COMMIT');
      return result;
    } catch (error) {
      try {
        this.db.exec('ROLLBACK');
      } catch {
        // SQLite has already rolled back by itself; the first error is the one that matters.
      }
      throw error;
    }
  }

  close(): void {
    this.#statements.clear();
    this.db.close();
  }
}
