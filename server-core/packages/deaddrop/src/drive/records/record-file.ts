/**
 * Many records in one JSON file. The file is written whole at intervals, in short steps; in between each change goes to a
 * log beside it, so that a record is safe before anybody hears of it, and costs the same among a million as among ten.
 */
import { existsSync, readdirSync, renameSync, rmSync, writeSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { errorMessage } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { runPaced, syncFolder } from '@tarvesk/platform';
import { linesOf } from '../../lines.ts';

const RECORDS_A_STEP = 200;
const SOON_MS = 1000;
/** A whole write takes long with many records: it waits so long for each of them. */
const REWRITE_MS_EACH = 1;

/** How the records look in the file: `head`, then one line for each, then `tail`. */
export interface RecordFormat {
  /** The text before the first record. Yields now and then when it has to look at all of them. */
  head(): Generator<number, string>;
  readonly tail: string;
  ids(): Iterable<string>;
  /** `"id":…`, or nothing for a record that is gone. */
  line(id: string): string | undefined;
  /** Takes in a whole file, or its head with no records yet. Throws for another format. */
  readWhole(file: unknown): void;
  readRecord(id: string, value: unknown): void;
  /** The whole present value of a record as JSON for the log; "null" for one that is gone. */
  logged(id: string): string;
  replay(id: string, value: unknown): void;
}

export interface RecordFileOptions {
  /** None: everything lives in memory only. */
  path: string | undefined;
  format: RecordFormat;
  delayMs: number;
  log: (line: string) => void;
  /** What the log line about a failed write begins with. */
  failure: string;
}

export class RecordFile {
  /** An unreadable file was put aside, now or earlier: what it knew may be missing. */
  readonly isDamaged: boolean = false;
  readonly #options: RecordFileOptions;
  readonly #path: string;
  #changed = new Set<string>();
  /** One write to the log at a time; never fails. */
  #writing: Promise<unknown> = Promise.resolve();
  #queued: Promise<void> | undefined;
  #log: { number: number; file?: FileHandle; endsInHalfLine?: boolean } = { number: 1 };
  #records = 0;
  #soon: NodeJS.Timeout | undefined;
  #rewrite: NodeJS.Timeout | undefined;
  #rewriting: Promise<void> = Promise.resolve();
  #isClosed = false;

  constructor(options: RecordFileOptions) {
    this.#options = options;
    this.#path = options.path ?? '';
    if (!this.#path) return;
    for (const name of this.#namesAfter('.'))
      if (/^[0-9a-f]+\.tmp$/.test(name)) rmSync(`${this.#path}.${name}`);
    this.#readFile();
    // The file itself is the mark: it outlives this process, and the operator takes it away.
    this.isDamaged = this.#namesAfter('.damaged-').length > 0;
    for (const number of this.#logNumbers()) {
      this.#replay(number);
      this.#log.number = number + 1;
    }
    if (this.#log.number > 1) this.#rewriteLater();
  }

  /** Notes a change. It is safe on disk once a `commit` made after this has resolved. */
  changed(id: string): void {
    if (this.#path) this.#changed.add(id);
  }

  /** All who wait at one time share one write. When it fails, the next one writes their changes too. */
  commit(): Promise<void> {
    if (!this.#path || this.#isClosed) return Promise.resolve();
    this.#queued ??= this.#inTurn(() => {
      this.#queued = undefined;
      return this.#append();
    });
    return this.#queued;
  }

  /** For changes that nobody waits for: many of them share one write. */
  commitSoon(): void {
    this.#soon ??= setTimeout(() => {
      this.#soon = undefined;
      this.commit().catch((error) => this.#options.log(this.#options.failure + errorMessage(error)));
    }, SOON_MS).unref();
  }

  /** Leaves one whole file with everything in it. */
  async close(): Promise<void> {
    clearTimeout(this.#soon);
    clearTimeout(this.#rewrite);
    if (!this.#path || this.#isClosed) return;
    await this.commit().catch(() => {});
    this.#isClosed = true;
    await this.#rewriting;
    if (this.#changed.size > 0 || this.#logNumbers().length > 0) await this.#writeFile(() => false);
    await this.#log.file?.close();
  }

  #inTurn<T>(work: () => Promise<T>): Promise<T> {
    const done = this.#writing.then(work);
    this.#writing = done.catch(() => {});
    return done;
  }

  async #append(): Promise<void> {
    const ids = this.#changed;
    if (ids.size === 0) return;
    this.#changed = new Set();
    const log = this.#log;
    const lines = [...ids].map((id) => `["${id}",${this.#options.format.logged(id)}]\n`);
    try {
      if (!log.file) {
        log.file = await open(this.#logPath(log.number), 'a', 0o600);
        syncFolder(dirname(this.#path));
      }
      const text = (log.endsInHalfLine ? '\n' : '') + lines.join('');
      log.endsInHalfLine = true;
      await log.file.appendFile(text);
      await log.file.datasync();
      log.endsInHalfLine = false;
    } catch (error) {
      for (const id of ids) this.#changed.add(id);
      throw error;
    }
    this.#rewriteLater();
  }

  #rewriteLater(): void {
    if (this.#isClosed) return;
    const pause = Math.max(this.#options.delayMs, this.#records * REWRITE_MS_EACH);
    this.#rewrite ??= setTimeout(() => {
      this.#rewriting = this.#writeFile(() => this.#isClosed).then((isWritten) => {
        this.#rewrite = undefined;
        if (!isWritten || this.#log.file) this.#rewriteLater();
      });
    }, pause).unref();
  }

  /**
   * Changes go to a new log from the beginning on. Records may change while they are written: whatever did is in that
   * log too, with its whole value, so that the file and then the log give the present state in every case.
   */
  async #writeFile(isStopped: () => boolean): Promise<boolean> {
    const temporary = `${this.#path}.${randomHex(6)}.tmp`;
    try {
      const first = await this.#inTurn(() => this.#beginLog());
      const file = await open(temporary, 'wx', 0o600);
      try {
        const steps = this.#steps(file.fd);
        if (this.#isClosed) for (const _ of steps);
        else await runPaced(steps, undefined, isStopped);
        await file.sync();
      } finally {
        await file.close();
      }
      if (isStopped()) return false;
      renameSync(temporary, this.#path);
      syncFolder(dirname(this.#path));
      for (const number of this.#logNumbers()) if (number < first) rmSync(this.#logPath(number));
      return true;
    } catch (error) {
      // The old file and its logs hold everything.
      this.#options.log(this.#options.failure + errorMessage(error));
      return false;
    } finally {
      rmSync(temporary, { force: true });
    }
  }

  async #beginLog(): Promise<number> {
    await this.#log.file?.close();
    this.#log = { number: this.#log.number + 1 };
    return this.#log.number;
  }

  *#steps(fd: number): Generator<number> {
    const { format } = this.#options;
    const write = (text: string) => {
      for (let rest = Buffer.from(text); rest.length > 0; ) rest = rest.subarray(writeSync(fd, rest));
    };
    write(yield* format.head());
    let count = 0;
    let lines = '';
    for (const id of format.ids()) {
      const line = format.line(id);
      if (line === undefined) continue;
      lines += (count++ === 0 ? '\n' : ',\n') + line;
      if (count % RECORDS_A_STEP !== 0) continue;
      write(lines);
      lines = '';
      yield RECORDS_A_STEP;
    }
    write(`${lines}\n${format.tail}`);
    this.#records = count;
  }

  #readFile(): void {
    if (!existsSync(this.#path)) return;
    try {
      this.#read();
    } catch (error) {
      const aside = `${this.#path}.damaged-${Date.now()}`;
      renameSync(this.#path, aside);
      this.#options.log(`[drive] файл не читается и отложен как ${aside}: ${errorMessage(error)}`);
    }
  }

  /** Line by line as we write it, so that a large file is never one text; any other layout is read at once. */
  #read(): void {
    const { format } = this.#options;
    const lines = linesOf(this.#path);
    const head = String(lines.next().value ?? '');
    if (!head.endsWith(':{')) {
      format.readWhole(JSON.parse([head, ...lines].join('\n')));
      return;
    }
    format.readWhole(JSON.parse(head + format.tail));
    for (const line of lines) {
      if (line === format.tail) return;
      // An object with one name of its own for each line would take ten times as long.
      const end = line.indexOf('":');
      const value = line.slice(end + 2, line.endsWith(',') ? -1 : undefined);
      // Parsed, the id is a text of its own; as a slice it would keep the whole block that was read.
      format.readRecord(JSON.parse(line.slice(0, end + 1)), JSON.parse(value));
      this.#records++;
    }
    throw new Error('нет конца');
  }

  #replay(number: number): void {
    for (const line of linesOf(this.#logPath(number))) {
      try {
        const [id, value] = JSON.parse(line);
        this.#options.format.replay(id, value);
      } catch {
        // Half a line, left by a crash: nobody was told that it is safe.
      }
    }
  }

  #logPath = (number: number): string => `${this.#path}.log-${number}`;

  #logNumbers = (): number[] =>
    this.#namesAfter('.log-')
      .map(Number)
      .filter((number) => number > 0)
      .sort((a, b) => a - b);

  /** What follows this file's name and `mark` in the names beside it. */
  #namesAfter(mark: string): string[] {
    const start = basename(this.#path) + mark;
    return readdirSync(dirname(this.#path))
      .filter((name) => name.startsWith(start))
      .map((name) => name.slice(start.length));
  }
}
