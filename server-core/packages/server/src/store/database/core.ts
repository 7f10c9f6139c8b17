/** The database connection and the mechanics that all areas of the store share. */
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { errorMessage, isNestedDeeper, joinedAfresh } from '@tarvesk/basics';
import {
  createLogSync,
  Database,
  hasNoRoom,
  isDatabaseBroken,
  type LogSync,
  type Row,
  type SQLInputValue,
  type SQLOutputValue,
  type StatementSync,
} from '@tarvesk/platform';
import { knownTime } from './known-time.ts';
import { skipLostNumbers } from './lost-numbers.ts';
import type { MetaKey } from './meta-keys.ts';
import { dbPathFor } from './path.ts';
import { reserveOf } from './reserve.ts';
import { applySchema } from './schema.ts';
import { createSharedCommit, type SharedCommit } from './shared-commit.ts';
import { type Inserted, isValue, sql } from './sql.ts';

/** Rows as arrays, for queries whose column names nobody needs: objects cost several times as much. */
const AS_LISTS = true;
/**
 * SQLite's usual cache has 2 MB. Each message changes a random page of the index over message ids, and most of those
 * pages would be read from the disk again.
 */
const CACHE_KB = 16_000;
const ASK_AGAIN_MS = 1000;
/** After so long without an answer the disk counts as stuck. Slow disks take seconds. */
const STUCK_MS = 10_000;

export interface StoreOptions {
  now?: () => number;
  log?: (line: string) => void;
  /** The version of the homeserver that opens the database. Tools give none. */
  version?: string;
}

export class StoreCore {
  /** The configured store path; empty for a database in memory. */
  readonly path: string;
  readonly dbPath: string;
  readonly database: Database;
  readonly #logSync: LogSync | null;
  readonly now: () => number;
  readonly log: (line: string) => void;
  /** Prepared statements, by the place in the program where they are written. */
  readonly #statements = new WeakMap<TemplateStringsArray, StatementSync>();
  /** Set when SQLite reports a damaged file. Later changes may be lost with it. */
  isDamaged = false;
  /** The last number handed out by the counter that history, room posts and the archive share. */
  seq = 0;
  /** The shared commits that the disk is still writing, each with the last history number before it. */
  readonly #unsafe = new Set<{ readonly after: number }>();
  /** Since when the disk has owed an answer. Infinite when it owes none. */
  #askedAt = Number.POSITIVE_INFINITY;
  /**
   * `#unawaited` counts changed rows for which no answer to a client waits, such as last-seen times. `#safe` counts
   * those of all other rows that are safe on the disk.
   */
  #unawaited = 0;
  #safe = 0;

  constructor(path = '', { now = Date.now, log = console.log }: StoreOptions = {}) {
    this.path = path;
    this.log = log;
    this.dbPath = dbPathFor(path);
    if (path) mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    // On a full disk the reserve file is deleted first. Otherwise the homeserver couldn't start, and nobody could sign
    // in to delete anything.
    if (path && hasNoRoom(this.dbPath)) reserveOf(this.dbPath).freeReserve();
    this.database = new Database(this.dbPath);
    this.database.db.exec(`PRAGMA cache_size = -${CACHE_KB}`);
    this.#logSync = path ? createLogSync(this.dbPath) : null;
    this._together = createSharedCommit({
      // A shared commit waits for the disk itself, so `untilSafe` need not.
      transaction: (work) => this._unawaited(() => this._tx(work)),
      safe: () => this.#sync(),
      begin: () => {
        const commit = { after: this.seq };
        this.#unsafe.add(commit);
        return () => this.#unsafe.delete(commit);
      },
    });
    applySchema(this.database, log);
    this.now = knownTime(now, Number(this._meta('checked-at')));
    if (path) skipLostNumbers(this.database, this.now());
    this.seq = this.#lastSeq();
  }

  #lastSeq(): number {
    const kept = Number(this._meta('seq'));
    const top = this._number`SELECT max(
      coalesce((SELECT max(seq) FROM history), 0),
      coalesce((SELECT max(seq) FROM channel_posts), 0),
      coalesce((SELECT max(useq) FROM archive), 0))`;
    return Math.max(top, Number.isSafeInteger(kept) ? kept : 0);
  }

  /** Prepares a statement that runs many times, each time with other values. */
  _p(sql: string): StatementSync {
    const statement = this.database.prepare(sql);
    // Queries of the same text share a statement, and another one may have switched it to arrays.
    statement.setReturnArrays(false);
    return statement;
  }

  /** Gives the number of changed rows. */
  _run(parts: TemplateStringsArray, ...inserted: Inserted[]): number {
    return Number(this.#use('run', parts, inserted).changes);
  }

  /** Gives the number of the new row. */
  _insert(parts: TemplateStringsArray, ...inserted: Inserted[]): number {
    return Number(this.#use('run', parts, inserted).lastInsertRowid);
  }

  _get(parts: TemplateStringsArray, ...inserted: Inserted[]): Row | undefined {
    return this.#use('get', parts, inserted);
  }

  _all(parts: TemplateStringsArray, ...inserted: Inserted[]): Row[] {
    return this.#use('all', parts, inserted);
  }

  /** Whether the query finds a row. */
  _has(parts: TemplateStringsArray, ...inserted: Inserted[]): boolean {
    return this.#use('get', parts, inserted, AS_LISTS) !== undefined;
  }

  /** The first column of the first row as a number; 0 without a row. */
  _number(parts: TemplateStringsArray, ...inserted: Inserted[]): number {
    return num(this.#use('get', parts, inserted, AS_LISTS)?.[0]);
  }

  /** The first column of all rows, as texts. */
  _texts(parts: TemplateStringsArray, ...inserted: Inserted[]): string[] {
    return this.#use('all', parts, inserted, AS_LISTS).map((row) => String(row[0]));
  }

  #use<How extends 'run' | 'get' | 'all'>(
    how: How,
    parts: TemplateStringsArray,
    inserted: readonly Inserted[],
    asLists = false,
  ): ReturnType<StatementSync[How]> {
    try {
      const { statement, values } = this.#prepared(parts, inserted);
      statement.setReturnArrays(asLists);
      const readable = values.some(isTooLarge) ? values.map(toReadable) : values;
      return statement[how](...readable) as ReturnType<StatementSync[How]>;
    } catch (error) {
      throw this.#noted(error);
    }
  }

  /** Remembers that the database is damaged, whether reading or writing has shown it. */
  #noted(error: unknown): unknown {
    this.isDamaged ||= isDatabaseBroken(error);
    return error;
  }

  _noting<Result>(work: () => Result): Result {
    try {
      return work();
    } catch (error) {
      throw this.#noted(error);
    }
  }

  /** Keeps the prepared statement unless its text was put together from parts, which may differ the next time. */
  #prepared(parts: TemplateStringsArray, inserted: readonly Inserted[]) {
    const known = this.#statements.get(parts);
    if (known) return { statement: known, values: inserted as SQLInputValue[] };
    const { text, values } = sql(parts, ...inserted);
    const statement = this._p(text);
    if (inserted.every(isValue)) this.#statements.set(parts, statement);
    return { statement, values };
  }

  /** Runs a statement whose text depends on the number of its values. It is not kept. */
  _once(sql: string): StatementSync {
    return this.database.once(sql);
  }

  /** Runs `work` in a transaction, or as a part of the one that is running. */
  _tx<T>(work: () => T): T {
    return this._noting(() => this.database.transaction(work));
  }

  /**
   * Runs `work` in one transaction with all other writes of this turn of the event loop. Resolves once it is safe: a
   * power cut can no longer undo it.
   */
  readonly _together: SharedCommit;

  /** How many rows have changed since the start, without those of `_unawaited`. */
  #awaited(): number {
    return this._number`SELECT total_changes()` - this.#unawaited;
  }

  /**
   * Waits until the commits so far are on the disk, and asks again each second when the disk refuses. To give up would
   * lose messages: devices that hear of later ones first never ask for the earlier ones.
   */
  readonly #reached = joinedAfresh(async () => {
    this.#askedAt = performance.now();
    for (;;) {
      try {
        await this.#logSync?.reached();
        this.#askedAt = Number.POSITIVE_INFINITY;
        return;
      } catch (error) {
        if (!this.database.db.isOpen) throw error;
        this.log(`⚠ диск не сохраняет базу данных: ${errorMessage(error)}`);
        await pause(ASK_AGAIN_MS);
      }
    }
  });

  /** True when the disk has refused or not answered for ten seconds. */
  get isDiskStuck(): boolean {
    return performance.now() - this.#askedAt > STUCK_MS;
  }

  async #sync(): Promise<void> {
    const changes = this.#awaited();
    await this.#reached();
    this.#safe = Math.max(this.#safe, changes);
  }

  /** Resolves once a power cut can't undo the changes made so far. Answers to clients wait for it. */
  async untilSafe(): Promise<void> {
    if (this.#awaited() > this.#safe) await this.#sync();
  }

  /** For changes whose loss harms nobody, such as last-seen times: answers to clients don't wait for them. */
  _unawaited<T>(work: () => T): T {
    const before = this.#awaited();
    try {
      return work();
    } finally {
      this.#unawaited += this.#awaited() - before;
    }
  }

  _meta(key: MetaKey): string | null;
  _meta(key: MetaKey, value: string): void;
  _meta(...args: [key: MetaKey, value?: string]): string | null | undefined {
    const [key, value] = args;
    if (args.length === 1) {
      const row = this._get`SELECT v FROM meta WHERE k = ${key}`;
      return row ? textOrNull(row.v) : null;
    }
    this._run`INSERT INTO meta (k, v) VALUES (${key}, ${orNull(value)}) ON CONFLICT (k) DO UPDATE
      SET v = excluded.v`;
    return undefined;
  }

  nextSeq(): number {
    return ++this.seq;
  }

  /**
   * The highest history number that devices may be told. A power cut could undo later ones, and their numbers would be
   * given to other messages: a device that knows a number never asks for it again.
   */
  get safeSeq(): number {
    const [oldest] = this.#unsafe;
    return oldest ? oldest.after : this.seq;
  }

  /**
   * Saves the last history number. Each deletion from a numbered table calls this in its transaction: if the newest row
   * goes, its number would be given out again after a restart.
   */
  keepSeq(): void {
    this._meta('seq', String(this.seq));
  }

  close(): void {
    try {
      this.keepSeq();
    } catch {
      // The database is closed already, or the disk is full. The last deletion has saved the number.
    }
    try {
      this.#logSync?.close();
      this.database.close();
    } catch {
      // Closing twice is harmless.
    }
  }
}

/**
 * SQLite stores larger whole numbers than JavaScript can read. A single row with one would make every list that holds
 * it unreadable.
 */
const isTooLarge = (value: SQLInputValue): value is number =>
  typeof value === 'number' && Math.abs(value) > Number.MAX_SAFE_INTEGER;
const toReadable = (value: SQLInputValue): SQLInputValue =>
  isTooLarge(value) ? Math.sign(value) * Number.MAX_SAFE_INTEGER : value;

/** SQLite refuses `undefined` as a value, so null takes its place. */
export const orNull = (value: SQLInputValue | undefined): SQLInputValue => value ?? null;

export const toJson = (value: unknown): string | null => (value == null ? null : JSON.stringify(value));

/** A stored integer; NULL reads as 0. */
export const num = (value: SQLOutputValue | undefined): number => Number(value ?? 0);

export const textOrNull = (value: SQLOutputValue | undefined): string | null =>
  value == null ? null : String(value);

/** A stored text; NULL reads as an empty one. */
export const text = (value: SQLOutputValue | undefined): string => textOrNull(value) ?? '';

/**
 * A stored object that is nested deeper counts as missing. Older releases stored objects of any depth, and
 * `JSON.stringify` fails on very deep ones.
 */
const MAX_DEPTH = 1000;

/** A stored JSON text; NULL or an unreadable text gives the default. */
export function readJson<T>(text: SQLOutputValue | undefined, otherwise: T): T {
  if (typeof text !== 'string') return otherwise;
  if (text.length > 10 * MAX_DEPTH && isNestedDeeper(text, MAX_DEPTH)) return otherwise;
  try {
    return (JSON.parse(text) as T | null) ?? otherwise;
  } catch {
    return otherwise;
  }
}

export const jsonOrNull = (text: SQLOutputValue | undefined): unknown => readJson<unknown>(text, null);

/** A stored JSON list; anything else gives an empty one. */
export function readList<T>(text: SQLOutputValue | undefined): T[] {
  const value = readJson<unknown>(text, null);
  return Array.isArray(value) ? (value as T[]) : [];
}

/** Reads a history or queue position that a client states; 0 when it is none. */
export const safePosition = (value: unknown): number => Math.max(0, Math.floor(Number(value))) || 0;

/**
 * Reads a time that a client or homeserver states. A time in the future counts as now: otherwise no later change could
 * follow it.
 */
export const statedTime = (core: StoreCore, value: unknown): number =>
  Math.min(safePosition(value), core.now());
