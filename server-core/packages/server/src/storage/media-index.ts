/** The index of all media files: in memory, and on disk in a way that a crash can't take away. */
import { hash } from 'node:crypto';
import { copyFileSync, existsSync, linkSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { readIfPresent, writeFileAtomic } from '@tarvesk/platform';
import { appendChanges, applyChanges, readChanges } from './change-log.ts';
import type { MediaTags } from './tags.ts';

interface ColdChunk {
  id: string;
  n: string;
}

/** Where a file lives on the drive fleet: in chunks of its own, or inside a pack of small files. */
export type ColdDescriptor = {
  bytes: number;
  at: number;
  pin: string | null;
  ep: string;
} & (
  | { chunks: ColdChunk[]; pack?: undefined }
  | { chunks?: undefined; pack: string; c: ColdChunk; off: number; len: number }
);

export interface MediaIndexEntry extends MediaTags {
  /** The folder that holds, or last held, the local file. */
  path: string;
  bytes: number;
  /** When the file was stored. */
  at: number;
  mime?: string;
  nonce?: string;
  /** Last access; absent until the first one. */
  la?: number;
  cold?: ColdDescriptor;
  /** False while the file lives on the drive fleet only. */
  local?: boolean;
  /** Forwarded or saved elsewhere: its direct chat's auto-delete spares it. */
  keep?: boolean;
}

type Entries = Map<string, MediaIndexEntry>;

const SAVE_DELAY_MS = 20_000;
/** With more changes than this the whole file is written. */
const APPEND_MAX = 1000;

const hashOf = (text: string): string => hash('sha256', text);

/** Nothing for a text that makes no sense. */
function parseIndex(text: string | undefined): Entries | undefined {
  try {
    const entries: unknown = JSON.parse(text ?? '');
    if (typeof entries !== 'object' || entries === null || Array.isArray(entries)) return undefined;
    return new Map(Object.entries(entries).filter(([, entry]) => typeof entry?.path === 'string'));
  } catch {
    return undefined;
  }
}

/** Half the time of one `stringify` over everything. */
const toText = (entries: Entries): string =>
  `{${[...entries].map(([id, entry]) => `${JSON.stringify(id)}:${JSON.stringify(entry)}`).join()}}`;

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
  readonly #changed = new Set<string>();
  #pending: NodeJS.Timeout | undefined;

  constructor(file: string) {
    this.file = file;
    this.#previous = `${file}.previous`;
    this.#log = `${file}.log`;
    this.#previousLog = `${this.#log}.previous`;
    removeLeftovers(file);

    const text = readIfPresent(file);
    const log = readChanges<MediaIndexEntry>(this.#log);
    const entries = parseIndex(text);
    if (text !== undefined && entries) {
      const base = hashOf(text);
      // A log of an older file is left when a crash came right after the file was replaced.
      if (log?.base === base) applyChanges(entries, log);
      if (!log) this.#base = base;
      this.entries = entries;
      return;
    }
    // Put aside, not overwritten: it may be all that knows where some files are.
    if (text !== undefined) renameSync(file, `${file}.damaged-${Date.now()}`);
    this.entries = this.#readPrevious();
    if (log) applyChanges(this.entries, log);
  }

  #readPrevious(): Entries {
    const text = readIfPresent(this.#previous);
    const entries = parseIndex(text) ?? new Map();
    const log = readChanges<MediaIndexEntry>(this.#previousLog);
    if (log && text !== undefined && log.base === hashOf(text)) applyChanges(entries, log);
    return entries;
  }

  /** Notes a change for the next save. */
  changed(id: string): void {
    this.#changed.add(id);
  }

  /** Makes the noted changes durable, or fails. */
  commit(): void {
    if (!this.#base || this.#changed.size > APPEND_MAX) {
      this.#writeWhole();
      return;
    }
    const base = this.#base;
    this.#base = undefined;
    appendChanges(
      this.#log,
      base,
      [...this.#changed].map((id) => [id, this.entries.get(id) ?? null]),
    );
    this.#base = base;
    this.#changed.clear();
    this.saveSoon();
  }

  /** For changes that may wait: what fails now is written by the next save. */
  commitLater(): void {
    try {
      this.commit();
    } catch {
      this.saveSoon();
    }
  }

  /** Writes everything, also what was changed in place without a note. */
  save(): void {
    try {
      this.#writeWhole();
    } catch {
      // The index in memory stays the truth.
    }
  }

  saveSoon(): void {
    this.#pending ??= setTimeout(() => this.flush(), SAVE_DELAY_MS).unref();
  }

  /** Writes what `saveSoon` still holds back. */
  flush(): void {
    if (!this.#pending) return;
    clearTimeout(this.#pending);
    this.#pending = undefined;
    this.save();
  }

  #writeWhole(): void {
    const text = toText(this.entries);
    this.#keepPrevious();
    writeFileAtomic(this.file, text);
    this.#base = undefined;
    this.#changed.clear();
    if (existsSync(this.#log)) renameSync(this.#log, this.#previousLog);
    this.#base = hashOf(text);
  }

  #keepPrevious(): void {
    if (!existsSync(this.file)) return;
    rmSync(this.#previous, { force: true });
    try {
      linkSync(this.file, this.#previous);
    } catch {
      // Not every file system has links.
      copyFileSync(this.file, this.#previous);
    }
  }
}

/** Half-written index files of a crash. */
function removeLeftovers(file: string): void {
  const leftover = new RegExp(`^${basename(file).replaceAll('.', '\\.')}\\.[0-9a-f]+\\.tmp$`);
  for (const name of readdirSync(dirname(file))) {
    if (leftover.test(name)) rmSync(join(dirname(file), name), { force: true });
  }
}
