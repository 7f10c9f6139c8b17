/**
 * The index of all media files. It is a database of its own: when the homeserver's database is lost or restored, the
 * files are still known.
 */
import { createLogSync, Database, type LogSync, type Row, type SQLInputValue } from '@tarvesk/platform';
import { isForeign, nameOf, sharedName } from './foreign.ts';
import { chatOf, type MediaTags, type Sending } from './tags.ts';

export interface ColdChunk {
  id: string;
  /** The nonce with which the chunk was encrypted. */
  n: string;
}

/** Files are cut into chunks of so many bytes. The last one is shorter. */
export const COLD_CHUNK = 2 * 1024 * 1024;

/** Where a file is on the distributed drive: in chunks of its own, or with other small files in a pack. */
export type ColdDescriptor = {
  bytes: number;
  /** When the drive was last known to have the file. */
  at: number;
  pin: string | null;
  ep: string;
  /** The drive has too few copies, so the copy here must stay. */
  alone?: boolean;
} & (
  | { chunks: ColdChunk[]; pack?: undefined }
  | { chunks?: undefined; pack: string; c: ColdChunk; off: number; len: number }
);

/** All that is known of a file. Its first chat stands in the entry itself, and the others in `also`. */
export interface MediaIndexEntry extends MediaTags {
  /** The folder of the file. If it is only on the drive now, the folder where its copy was. */
  path: string;
  bytes: number;
  /** When the file was stored. Two versions of a file never have the same time. */
  at: number;
  /** When the file was sent to its first chat. Missing in entries of older releases. */
  sent?: number | undefined;
  mime?: string;
  nonce?: string;
  /** When the file was last read, or else uploaded. */
  la?: number;
  cold?: ColdDescriptor | undefined;
  /** False when the file is only on the distributed drive. */
  local?: boolean;
  /** Somebody has forwarded or saved the file, so the auto-delete of its direct chat spares it. */
  keep?: boolean;
  /** The mark of the user who has uploaded the file. Missing in entries of older releases. */
  by?: string;
  /** The mark of the upload that has become this file. */
  up?: string;
  /** The other chats to which the file was sent. */
  also?: Sent[] | undefined;
}

export interface Sent extends Sending {
  /** When the file was sent to this chat. */
  readonly at: number;
}

/** All chats of a file, with the first one. */
export const sendingsOf = ({ room, dm, own, msg, at, sent = at, also = [] }: MediaIndexEntry): Sent[] =>
  room || dm || own ? [{ room, dm, own, msg, at: sent }, ...also] : also;

/** Turns a list of chats into the fields of an entry. */
export function chatsIn([first, ...also]: readonly Sent[]): Partial<MediaIndexEntry> {
  const { room, dm, own, msg, at: sent } = first ?? {};
  return { room, dm, own, msg, sent, also: also.length > 0 ? also : undefined };
}

/** Where a file is. `alone` means that the drive has it too, but in too few copies. */
export const PLACES = { drive: 0, here: 1, alone: 2, both: 3 } as const;

export function placeOf({ local, cold }: Pick<MediaIndexEntry, 'local' | 'cold'>): number {
  if (local === false) return PLACES.drive;
  if (!cold) return PLACES.here;
  return cold.alone ? PLACES.alone : PLACES.both;
}

/** `files` has a row for each file. `leads` finds files by a chat, by a message, or by a chunk on the drive. */
const SCHEMA = `
  CREATE TABLE IF NOT EXISTS files (n INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, path TEXT NOT NULL,
    bytes INTEGER NOT NULL, at INTEGER NOT NULL, read INTEGER NOT NULL, place INTEGER NOT NULL, days INTEGER,
    by TEXT, rest TEXT NOT NULL);
  CREATE INDEX IF NOT EXISTS here ON files (at, place, read, days, bytes) WHERE place > 0;
  CREATE INDEX IF NOT EXISTS spare ON files (read) WHERE place = 3;
  CREATE TABLE IF NOT EXISTS leads (name TEXT, id TEXT, PRIMARY KEY (name, id)) WITHOUT ROWID;
`;
const CACHE_KB = 16_000;
const READ_AT_ONCE = 200;
const SAVE_DELAY_MS = 20_000;

const leadOf = (chat: string, msgId = ''): string => `${chat} ${msgId}`;

/** The names under which the table `leads` finds a file. */
function leadsTo(entry: MediaIndexEntry | undefined): Set<string> {
  const { cold } = entry ?? {};
  const chunks = cold ? (cold.chunks ?? [cold.c]).map(({ id }) => id) : [];
  const chats = entry ? sendingsOf(entry).map((sending) => leadOf(chatOf(sending), sending.msg)) : [];
  return new Set([...chats, ...chunks]);
}

export function entryIn({ path, bytes, at, read, days, by, rest }: Row): MediaIndexEntry {
  const entry = { path, bytes, at, la: read, ...JSON.parse(String(rest)) };
  if (days !== null) entry.rdd = days;
  if (by !== null) entry.by = by;
  return entry;
}

/** A group of files that are counted together. */
export interface Kind {
  path: string;
  place: number;
  by: string;
  /** True for files of other homeservers. The database gives 0 or 1. */
  isForeign: boolean | number;
}

/** Which files may leave this disk. */
const CHOICES = {
  /**
   * Files that are due to move to the drive. Values: the time before which they were uploaded; the time before which
   * those that the drive has already were last read; 1 to include files without drive days.
   */
  due: 'place > 0 AND at < ? AND (place = 1 OR read < ?) AND (? OR days > 0)',
  /** Files that nobody reads. Values: the time before which they were last read; their least size. */
  unread: 'place > 0 AND read < ? AND bytes >= ?',
};
type Choice = keyof typeof CHOICES;
/** Files that no drive has come first. The others may have to stay here for long, and would fill each list. */
const ORDER = { due: 'place > 1, at', unread: 'read' };

/** The index of media files on the disk. It is used like a map. */
export class MediaIndex {
  readonly file: string;
  readonly database: Database;
  readonly #disk: LogSync;
  /** Files that are being replaced. The disk already names the new version, but readers still get the old one. */
  readonly #shown = new Map<string, { entry: MediaIndexEntry | undefined; coming: Set<number> }>();
  /** When files were last read, as far as that isn't written to the disk yet. */
  #touched = new Map<string, number>();
  #saving: NodeJS.Timeout | undefined;

  constructor(file: string) {
    this.file = file;
    this.database = new Database(file);
    this.database.db.exec(`PRAGMA cache_size = -${CACHE_KB}; ${SCHEMA}`);
    this.#disk = createLogSync(file);
    // The file is opened now and stays open. If its disk were unmounted later, another index might stand in its place.
    this.reached().catch(() => {});
  }

  get(id: string): MediaIndexEntry | undefined {
    const shown = this.#shown.get(id);
    return shown ? shown.entry : this.#written(id);
  }

  #written(id: string): MediaIndexEntry | undefined {
    const row = this.database.get`SELECT path, bytes, at, read, days, by, rest FROM files WHERE id = ${id}`;
    return row && entryIn(row);
  }

  has(id: string): boolean {
    const shown = this.#shown.get(id);
    if (shown) return shown.entry !== undefined;
    return this.database.get`SELECT 1 FROM files WHERE id = ${id}` !== undefined;
  }

  /** All files in the order in which they came. The index may change while they are read. */
  *[Symbol.iterator](): Generator<[id: string, entry: MediaIndexEntry]> {
    for (let last: SQLInputValue = 0; ; ) {
      const rows: Row[] = this.database
        .all`SELECT * FROM files WHERE n > ${last} ORDER BY n LIMIT ${READ_AT_ONCE}`;
      for (const row of rows) yield [String(row.id), entryIn(row)];
      if (rows.length < READ_AT_ONCE) return;
      last = rows.at(-1)?.n ?? 0;
    }
  }

  get isOpen(): boolean {
    return this.database.db.isOpen;
  }

  get isChanging(): boolean {
    return this.database.db.isTransaction;
  }

  /** Runs `work`, all or nothing. With `isSafe` it is on the disk when this returns. */
  transaction<T>(work: () => T, isSafe = false): T {
    const { db } = this.database;
    if (!isSafe) return this.database.transaction(work);
    db.exec('PRAGMA synchronous = FULL');
    try {
      return this.database.transaction(work);
    } finally {
      db.exec('PRAGMA synchronous = NORMAL');
    }
  }

  /**
   * Writes something to the disk after a failure. A failed transaction may have reached the disk all the same, and this
   * write makes it hold the state that counts.
   */
  confirm = (): void => this.database.db.exec('PRAGMA user_version = 1');

  /** Resolves when everything written so far is safe on the disk. */
  reached = (): Promise<void> => this.#disk.reached();

  /** Replaces the entry of a file. Without `entry` it is deleted. */
  set(id: string, entry: MediaIndexEntry | undefined): void {
    const old = this.#written(id);
    const isAnnounced = entry && entry.at === old?.at && this.#shown.get(id)?.coming.has(entry.at);
    if (!isAnnounced) this.#write(id, entry, old);
  }

  #write(id: string, entry: MediaIndexEntry | undefined, old: MediaIndexEntry | undefined): void {
    const [before, after] = [leadsTo(old), leadsTo(entry)];
    for (const name of before.difference(after))
      this.database.run`DELETE FROM leads WHERE name = ${name} AND id = ${id}`;
    for (const name of after.difference(before))
      this.database.run`INSERT OR IGNORE INTO leads (name, id) VALUES (${name}, ${id})`;
    if (!entry) {
      this.database.run`DELETE FROM files WHERE id = ${id}`;
      return;
    }
    const { path, bytes, at, la = at, rdd = null, by = null, ...rest } = entry;
    this.database.run`INSERT INTO files (id, path, bytes, at, read, place, days, by, rest)
      VALUES (${id}, ${path}, ${bytes}, ${at}, ${la}, ${placeOf(entry)}, ${rdd}, ${by}, ${JSON.stringify(rest)})
      ON CONFLICT (id) DO UPDATE SET path = excluded.path, bytes = excluded.bytes, at = excluded.at, read = excluded.read,
        place = excluded.place, days = excluded.days, by = excluded.by, rest = excluded.rest`;
  }

  /**
   * Writes the new version of a file to the disk, while readers still get the old one. After a crash the new one
   * counts.
   */
  async announce(id: string, entry: MediaIndexEntry): Promise<void> {
    const old = this.#written(id);
    const shown = this.#shown.get(id) ?? { entry: old, coming: new Set() };
    this.#shown.set(id, shown);
    shown.coming.add(entry.at);
    this.transaction(() => this.#write(id, entry, old));
    await this.reached();
  }

  /** Says which version of a file readers get while it is being replaced. */
  show(id: string, entry: MediaIndexEntry | undefined): void {
    const shown = this.#shown.get(id);
    if (shown) shown.entry = entry;
  }

  /** Ends the replacing of a file, whether the new version has taken its place or not. */
  settle(id: string, { at }: Pick<MediaIndexEntry, 'at'>): void {
    const shown = this.#shown.get(id);
    shown?.coming.delete(at);
    if (shown?.coming.size === 0) this.#shown.delete(id);
  }

  /** Notes that a file was read. Many such notes are written together, and some may be lost in a crash. */
  touch(id: string, at: number): void {
    this.#touched.set(id, at);
    this.#saving ??= setTimeout(this.#trySaving, SAVE_DELAY_MS).unref();
  }

  /** Writes the notes of read files. When the disk is full, they wait for the next time, and nothing else fails. */
  #trySaving = (): void => {
    try {
      this.#saveTouched();
    } catch {}
  };

  #saveTouched(): void {
    clearTimeout(this.#saving);
    this.#saving = undefined;
    if (this.#touched.size === 0) return;
    this.transaction(() => {
      for (const [id, at] of this.#touched) this.database.run`UPDATE files SET read = ${at} WHERE id = ${id}`;
    });
    this.#touched.clear();
  }

  /** The files of a chat, or of one message in it. */
  filesOf(chat: string, msgId?: string): string[] {
    const first = leadOf(chat, msgId);
    const last = msgId === undefined ? `${first}\u{10ffff}` : first;
    return this.#ids(
      this.database.all`SELECT DISTINCT id FROM leads WHERE name BETWEEN ${first} AND ${last}`,
    );
  }

  /** Whether a file needs this chunk of the distributed drive. */
  needsChunk(chunk: string): boolean {
    return this.database.get`SELECT 1 FROM leads WHERE name = ${chunk}` !== undefined;
  }

  /** The ids of all copies of a file: one from its upload here, and one for each homeserver that has sent it. */
  copiesOf(id: string): string[] {
    const name = nameOf(id);
    const found = this.database
      .all`SELECT id FROM files WHERE id = ${id} OR (id >= ${`${name}_`} AND id < ${`${name}_g`})`;
    const isCopy = (copy: string) => copy === id || (isForeign(copy) && sharedName(copy) === name);
    return this.#ids(found).filter((copy) => isCopy(copy) && this.has(copy));
  }

  #ids = (rows: readonly Row[]): string[] => rows.map(({ id }) => String(id));

  /**
   * Files that the drive has too, those read longest ago first. The caller has to change each one before it takes the
   * next, or it gets the same one again.
   */
  *cachedCopies(): Generator<[id: string, entry: MediaIndexEntry]> {
    this.#saveTouched();
    for (;;) {
      const row = this.database.get`SELECT * FROM files WHERE place = 3 ORDER BY read LIMIT 1`;
      if (!row) return;
      yield [String(row.id), entryIn(row)];
    }
  }

  /** The files that meet a condition, oldest first. */
  chosen(choice: Choice, values: readonly number[], limit: number) {
    this.#trySaving();
    // The inner query reads the database's index only. To read each file's entry would take long.
    const text = `SELECT id, at, bytes, place FROM files WHERE n IN (
      SELECT n FROM files WHERE ${CHOICES[choice]} ORDER BY ${ORDER[choice]} LIMIT ?) ORDER BY ${ORDER[choice]}`;
    const rows = this.database.prepare(text).all(...values, limit);
    return rows.map(({ id, at, bytes, place }) => ({
      id: String(id),
      at: Number(at),
      bytes: Number(bytes),
      cold: place !== PLACES.here,
    }));
  }

  countChosen(choice: Choice, values: readonly number[]): number {
    this.#trySaving();
    const text = `SELECT count(*) AS n FROM files WHERE ${CHOICES[choice]}`;
    return Number(this.database.prepare(text).get(...values)?.n);
  }

  /** The uploads that have become files since the time `at`. */
  uploadsSince(at: number): [mark: string, id: string][] {
    const rows = this.database.all`SELECT id, rest ->> '$.up' AS up FROM files WHERE at > ${at}`;
    return rows.flatMap(({ id, up }) => (up === null ? [] : [[String(up), String(id)]]));
  }

  /** The files that have another folder than `path` in the index. */
  *elsewhere(path: string): Generator<string> {
    const rows = this.database.prepare('SELECT id FROM files WHERE place > 0 AND path <> ?').iterate(path);
    for (const { id } of rows) yield String(id);
  }

  /** The number of files and bytes in each group. */
  totals(): (Kind & { files: number; bytes: number })[] {
    const foreign = `?*_${'[0-9a-f]'.repeat(32)}`;
    const rows = this.database
      .all`SELECT path, place, coalesce(by, '') AS by, id GLOB ${foreign} AS isForeign,
      count(*) AS files, sum(bytes) AS bytes FROM files GROUP BY 1, 2, 3, 4`;
    return rows as unknown as ReturnType<MediaIndex['totals']>;
  }

  /** Writes what is still in memory. It may be called twice. */
  close(): void {
    if (!this.isOpen) return;
    this.#trySaving();
    this.#disk.close();
    this.database.close();
  }
}
