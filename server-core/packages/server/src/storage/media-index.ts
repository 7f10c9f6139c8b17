/** The index of all media files: in memory, and on disk in a way that a crash can't take away. */
import { existsSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { joinedAfresh } from '@tarvesk/basics';
import { randomHex } from '@tarvesk/crypto/bytes';
import { readBytesIfPresent, writeFileAtomic } from '@tarvesk/platform';
import { appendChanges, applyChanges, NothingAppended, readChanges } from './change-log.ts';
import { hashOf } from './foreign.ts';
import { partsOf, toBytes, writePaced } from './index-file.ts';
import { replaceByLink, syncFile } from './links.ts';
import type { MediaTags, Sending } from './tags.ts';

export interface ColdChunk {
  id: string;
  /** The nonce under which it was sealed. */
  n: string;
}

/** Bytes of a file in each of its chunks; the last one holds the rest. */
export const COLD_CHUNK = 2 * 1024 * 1024;

/** Where a file lives on the drive fleet: in chunks of its own, or inside a pack of small files. */
export type ColdDescriptor = {
  bytes: number;
  /** When the fleet was last known to have it. */
  at: number;
  pin: string | null;
  ep: string;
  /** The fleet has too few copies of it for the local one to go. */
  alone?: boolean;
} & (
  | { chunks: ColdChunk[]; pack?: undefined }
  | { chunks?: undefined; pack: string; c: ColdChunk; off: number; len: number }
);

/** The first chat of a file stands in its entry itself. */
export interface MediaIndexEntry extends MediaTags {
  /** The folder that holds, or last held, the local file. */
  path: string;
  bytes: number;
  /** When the file was stored. Until it lies in its place for good, a start knows it by this. */
  at: number;
  /** When it was sent to its first chat; older releases have noted none. */
  sent?: number | undefined;
  mime?: string;
  nonce?: string;
  /** Last access; absent until the first one. */
  la?: number;
  cold?: ColdDescriptor;
  /** False while the file lives on the drive fleet only. */
  local?: boolean;
  /** Forwarded or saved elsewhere: its direct chat's auto-delete spares it. */
  keep?: boolean;
  /** Who uploaded it: a mark that only tells whether somebody is the one. Older releases have noted nobody. */
  by?: string;
  /** Which upload became this file. */
  up?: string;
  /** The other chats. */
  also?: Sent[] | undefined;
}

export interface Sent extends Sending {
  /** Since when it is in that chat. */
  readonly at: number;
}

/** All chats of a file. */
export const sendingsOf = ({ room, dm, own, msg, at, sent = at, also = [] }: MediaIndexEntry): Sent[] =>
  room || dm || own ? [{ room, dm, own, msg, at: sent }, ...also] : also;

type Entries = Map<string, MediaIndexEntry>;

const SAVE_DELAY_MS = 20_000;
/** A rewrite takes long with many entries, and costs as much writing: it waits so long for each of them. */
const REWRITE_MS_EACH = 1;
const COPY_TRIES = 5;

/** Nothing for a list that makes no sense. */
export function parseIndex(list: Buffer | undefined): Entries | undefined {
  if (list?.[0] !== '{'.charCodeAt(0)) return undefined;
  const entries: Entries = new Map();
  try {
    for (const part of partsOf(list)) {
      for (const [id, entry] of Object.entries<MediaIndexEntry | null>(JSON.parse(part))) {
        if (typeof entry?.path === 'string') entries.set(id, entry);
        else entries.delete(id);
      }
    }
    return entries;
  } catch {
    return undefined;
  }
}

/**
 * The file is rewritten whole at intervals. In between, each change is appended to a log beside it, so that storing
 * a blob takes as long with a hundred thousand others as with ten.
 */
export class MediaIndex {
  readonly file: string;
  /** A map: "constructor" is a valid media id. */
  readonly entries: Entries;
  readonly #previous: string;
  readonly #log: string;
  readonly #previousLog: string;
  /** Hash of the file that the log continues; none while the next save must write the whole file. */
  #base: string | undefined;
  /** How often the file was replaced, and a new log begun: an unchanged index has the same hash again. */
  #replaced = 0;
  readonly #changed = new Set<string>();
  /** Changed since the running rewrite began. */
  #sinceRewrite: Set<string> | undefined;
  #pending: NodeJS.Timeout | undefined;
  #rewrite: NodeJS.Timeout | undefined;
  #isClosed = false;
  /** Many who wait at one time share one wait for the disk. */
  readonly #logSynced = joinedAfresh(() => syncFile(this.#log));

  constructor(file: string) {
    this.file = file;
    this.#previous = `${file}.previous`;
    this.#log = `${file}.log`;
    this.#previousLog = `${this.#log}.previous`;
    removeLeftovers(file);

    const list = readBytesIfPresent(file);
    const log = readChanges<MediaIndexEntry>(this.#log);
    const entries = parseIndex(list);
    if (list && entries) {
      const base = hashOf(list);
      // A log of an older file is left when a crash came right after the file was replaced.
      if (log?.base === base) applyChanges(entries, log);
      if (!log || (log.base === base && log.whole)) this.#base = base;
      this.entries = entries;
      return;
    }
    // Put aside, not overwritten: it may be all that knows where some files are.
    if (list) renameSync(file, `${file}.damaged-${Date.now()}`);
    this.entries = this.#readPrevious();
    if (log) applyChanges(this.entries, log);
  }

  #readPrevious(): Entries {
    const list = readBytesIfPresent(this.#previous);
    const entries = parseIndex(list) ?? new Map();
    const log = readChanges<MediaIndexEntry>(this.#previousLog);
    if (log && list && log.base === hashOf(list)) applyChanges(entries, log);
    return entries;
  }

  /** Notes a change for the next commit. */
  changed(id: string): void {
    this.#changed.add(id);
    this.#sinceRewrite?.add(id);
  }

  /** Makes the noted changes durable, or fails. */
  commit(): void {
    // The folder may be another process's by now.
    if (this.#isClosed) throw new Error('индекс файлов закрыт');
    if (!this.#base) {
      this.#writeWhole();
      return;
    }
    this.#append(this.#base, this.#valuesOf(this.#changed));
    this.#changed.clear();
  }

  /**
   * Makes an entry durable that the index is to hold from the moment when this resolves, without holding up the event loop.
   * False when only `commit` can do it.
   */
  async announce(id: string, entry: MediaIndexEntry): Promise<boolean> {
    for (;;) {
      const [base, replaced] = [this.#base, this.#replaced];
      if (!base || this.#isClosed) return false;
      this.#append(base, [[id, entry]], { isSynced: false });
      const isSafe = await this.#logSynced().then(
        () => true,
        () => false,
      );
      if (this.#base === base && this.#replaced === replaced) {
        if (!isSafe) this.#base = undefined;
        return isSafe;
      }
      // Written anew meanwhile, the index file doesn't hold the entry.
    }
  }

  #append(base: string, changes: [string, MediaIndexEntry | null][], options?: { isSynced: boolean }): void {
    this.#base = undefined;
    try {
      appendChanges(this.#log, base, changes, options);
    } catch (error) {
      // On a full disk there would be no room for the whole file either.
      if (error instanceof NothingAppended) this.#base = base;
      throw error;
    }
    this.#base = base;
    this.#rewriteLater();
  }

  /** For changes that may wait: what fails now is written by the next commit. */
  commitLater(): void {
    try {
      this.commit();
    } catch {
      this.commitSoon();
    }
  }

  commitSoon(): void {
    if (this.#isClosed) return;
    this.#pending ??= setTimeout(() => this.#commitPending(), SAVE_DELAY_MS).unref();
  }

  /** Writes what is still held back. */
  close(): void {
    clearTimeout(this.#rewrite);
    this.#sinceRewrite = undefined;
    this.#commitPending();
    this.#isClosed = true;
  }

  #commitPending(): void {
    if (!this.#pending) return;
    clearTimeout(this.#pending);
    this.#pending = undefined;
    this.commitLater();
  }

  #valuesOf = (ids: Iterable<string>): [string, MediaIndexEntry | null][] =>
    [...ids].map((id) => [id, this.entries.get(id) ?? null]);

  #rewriteLater(): void {
    const pause = Math.max(SAVE_DELAY_MS, this.entries.size * REWRITE_MS_EACH);
    this.#rewrite ??= setTimeout(() => void this.rewrite(), pause).unref();
  }

  /** The whole file anew, in steps that hold up nobody. Changes meanwhile go to the log as always. */
  async rewrite(): Promise<void> {
    // Its timer may be set by the last commit: the folder may be another one's by then.
    if (this.#isClosed) return;
    try {
      await this.#rewriteNow();
    } catch {
      // The old file and its log hold everything.
    }
  }

  /** A copy of the whole index as it is now, without a log beside it; or fails. */
  async copyTo(target: string): Promise<void> {
    for (let tries = 0; tries < COPY_TRIES; tries++) {
      if (await this.#rewriteNow(() => replaceByLink(this.file, target))) return;
    }
    throw new Error('индекс файлов всё время меняется');
  }

  /** False when another save has come between; `done` runs in the turn in which the file is whole. */
  async #rewriteNow(done = () => {}): Promise<boolean> {
    const since = new Set<string>();
    this.#sinceRewrite = since;
    const temporary = `${this.file}.${randomHex(6)}.tmp`;
    let isDone = false;
    try {
      await writePaced({
        entries: this.entries,
        file: temporary,
        isStopped: () => this.#sinceRewrite !== since,
        changes: () => this.#valuesOf(since),
        done: (hash) => {
          this.#replaceFile(hash, () => renameSync(temporary, this.file));
          done();
          isDone = true;
        },
      });
      return isDone;
    } finally {
      rmSync(temporary, { force: true });
      this.#rewrite = undefined;
    }
  }

  #writeWhole(): void {
    const list = toBytes(this.entries);
    this.#replaceFile(hashOf(list), () => writeFileAtomic(this.file, list));
  }

  #replaceFile(newHash: string, replace: () => void): void {
    this.#sinceRewrite = undefined;
    this.#replaced++;
    if (existsSync(this.file)) replaceByLink(this.file, this.#previous);
    replace();
    this.#base = undefined;
    this.#changed.clear();
    if (existsSync(this.#log)) renameSync(this.#log, this.#previousLog);
    this.#base = newHash;
  }
}

/** Half-written index files of a crash. */
function removeLeftovers(file: string): void {
  const leftover = new RegExp(`^${basename(file).replaceAll('.', '\\.')}\\.[0-9a-f]+\\.tmp$`);
  for (const name of readdirSync(dirname(file))) {
    if (leftover.test(name)) rmSync(join(dirname(file), name), { force: true });
  }
}
