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

/** Rows whose names nobody asks for: as objects they cost several times as much. */
const AS_LISTS = true;
/** Each message changes a page of the index over message ids, which are random: in SQLite's usual 2 MB most were read anew. */
const CACHE_KB = 16_000;
const ASK_AGAIN_MS = 1000;
/** A slow disk takes seconds. */
const STUCK_MS = 10_000;

export interface StoreOptions {
  now?: () => number;
  log?: (line: string) => void;
  /** Of the program that opens it; tools name none. */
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
  /** By the place in the program where they are written. */
  readonly #statements = new WeakMap<TemplateStringsArray, StatementSync>();
  /** What was written into it since may be lost with it. */
  isDamaged = false;
  /** The last number handed out by the counter that history, room posts and the archive share. */
  seq = 0;
  /** The last number before each shared commit that the disk still works on. */
  readonly #unsafe = new Set<{ readonly after: number }>();
  /** Since when the disk has owed an answer. */
  #askedAt = Number.POSITIVE_INFINITY;
  /** Rows changed so far that no answer waits for; and of the others, how many are safe on the disk. */
  #unawaited = 0;
  #safe = 0;

  constructor(path = '', { now = Date.now, log = console.log }: StoreOptions = {}) {
    this.path = path;
    this.log = log;
    this.dbPath = dbPathFor(path);
    if (path) mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    // A start writes a little, and who can't sign in can't delete anything.
    if (path && hasNoRoom(this.dbPath)) reserveOf(this.dbPath).freeReserve();
    this.database = new Database(this.dbPath);
    this.database.db.exec(`PRAGMA cache_size = -${CACHE_KB}`);
    this.#logSync = path ? createLogSync(this.dbPath) : null;
    this._together = createSharedCommit({
      // Whoever shares a commit waits for the disk by itself.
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

  /** For a statement that runs many times: its values stand apart. */
  _p(sql: string): StatementSync {
    const statement = this.database.prepare(sql);
    // The same text may have been read as lists.
    statement.setReturnArrays(false);
    return statement;
  }

  /** Gives the number of rows that it changed. */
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

  /** Whether there is such a row. */
  _has(parts: TemplateStringsArray, ...inserted: Inserted[]): boolean {
    return this.#use('get', parts, inserted, AS_LISTS) !== undefined;
  }

  /** The one number that is asked for; 0 when there is none. */
  _number(parts: TemplateStringsArray, ...inserted: Inserted[]): number {
    return num(this.#use('get', parts, inserted, AS_LISTS)?.[0]);
  }

  /** The first column. */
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

  /** Readers find a damage as well as writers. */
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

  /** A statement without parts always has the same text, and is kept. */
  #prepared(parts: TemplateStringsArray, inserted: readonly Inserted[]) {
    const known = this.#statements.get(parts);
    if (known) return { statement: known, values: inserted as SQLInputValue[] };
    const { text, values } = sql(parts, ...inserted);
    const statement = this._p(text);
    if (inserted.every(isValue)) this.#statements.set(parts, statement);
    return { statement, values };
  }

  /** A statement whose text depends on how many values it lists; never cached. */
  _once(sql: string): StatementSync {
    return this.database.once(sql);
  }

  /** All or nothing. Inside a running transaction `work` joins it. */
  _tx<T>(work: () => T): T {
    return this._noting(() => this.database.transaction(work));
  }

  /** As `_tx`, in one transaction with whatever else arrives before the disk is free, and safe on it. */
  readonly _together: SharedCommit;

  /** Rows changed since the connection was opened, without those of `_unawaited`. */
  #awaited(): number {
    return this._number`SELECT total_changes()` - this.#unawaited;
  }

  /**
   * What is committed stays, and devices that are told of later messages first would never ask for it: a disk that refuses,
   * as a full one may, is asked until it can.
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

  /** It refuses, or doesn't answer at all. */
  get isDiskStuck(): boolean {
    return performance.now() - this.#askedAt > STUCK_MS;
  }

  async #sync(): Promise<void> {
    const changes = this.#awaited();
    await this.#reached();
    this.#safe = Math.max(this.#safe, changes);
  }

  /**
   * Resolves once a power cut can't take back what was changed so far: at once when that is on the disk already.
   * Answers wait for it.
   */
  async untilSafe(): Promise<void> {
    if (this.#awaited() > this.#safe) await this.#sync();
  }

  /** For changes whose loss harms nobody: no answer waits until they are on the disk. */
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
   * How far the history may be told to devices. A power cut may take what follows, and its numbers would be given to
   * other messages, which a device that has seen them would never ask for.
   */
  get safeSeq(): number {
    const [oldest] = this.#unsafe;
    return oldest ? oldest.after : this.seq;
  }

  /** Call in the transaction of every deletion from a numbered table: the rows can then no longer show the head. */
  keepSeq(): void {
    this._meta('seq', String(this.seq));
  }

  close(): void {
    try {
      this.keepSeq();
    } catch {
      // Already closed, or the disk is full: every deletion has kept the number by itself.
    }
    try {
      this.#logSync?.close();
      this.database.close();
    } catch {
      // Closing twice is harmless.
    }
  }
}

/** SQLite keeps larger whole numbers than can be read again: one row with such a time would spoil every list that holds it. */
const isTooLarge = (value: SQLInputValue): value is number =>
  typeof value === 'number' && Math.abs(value) > Number.MAX_SAFE_INTEGER;
const toReadable = (value: SQLInputValue): SQLInputValue =>
  isTooLarge(value) ? Math.sign(value) * Number.MAX_SAFE_INTEGER : value;

/** SQLite refuses `undefined`. */
export const orNull = (value: SQLInputValue | undefined): SQLInputValue => value ?? null;

export const toJson = (value: unknown): string | null => (value == null ? null : JSON.stringify(value));

/** A stored integer; NULL reads as 0. */
export const num = (value: SQLOutputValue | undefined): number => Number(value ?? 0);

export const textOrNull = (value: SQLOutputValue | undefined): string | null =>
  value == null ? null : String(value);

/** A stored text; NULL reads as an empty one. */
export const text = (value: SQLOutputValue | undefined): string => textOrNull(value) ?? '';

/** Older versions stored what they were sent; an object nested deeper can't be written out again. */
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

/** A position that somebody else states; 0 for whatever is none. */
export const safePosition = (value: unknown): number => Math.max(0, Math.floor(Number(value))) || 0;

/** A time that somebody else states; one from the future counts as now, or nothing could follow it. */
export const statedTime = (core: StoreCore, value: unknown): number =>
  Math.min(safePosition(value), core.now());
