/** The list of all media files, in a database of its own: it outlives the loss of the server's, and its restore. */
import { createLogSync, Database, type LogSync, type Row, type SQLInputValue } from '@tarvesk/platform';
import { isForeign, nameOf, sharedName } from './foreign.ts';
import { chatOf, type MediaTags, type Sending } from './tags.ts';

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
  /** When the file was stored: no two versions of one have the same. */
  at: number;
  /** When it was sent to its first chat; older releases have noted none. */
  sent?: number | undefined;
  mime?: string;
  nonce?: string;
  /** Last access; that of the upload until the first one. */
  la?: number;
  cold?: ColdDescriptor | undefined;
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

/** The other way. */
export function chatsIn([first, ...also]: readonly Sent[]): Partial<MediaIndexEntry> {
  const { room, dm, own, msg, at: sent } = first ?? {};
  return { room, dm, own, msg, sent, also: also.length > 0 ? also : undefined };
}

/** Where a file is. The fleet may have too few copies of one for it to be more than here. */
export const PLACES = { drive: 0, here: 1, alone: 2, both: 3 } as const;

export function placeOf({ local, cold }: Pick<MediaIndexEntry, 'local' | 'cold'>): number {
  if (local === false) return PLACES.drive;
  if (!cold) return PLACES.here;
  return cold.alone ? PLACES.alone : PLACES.both;
}

/** `leads`: by what else than its id a file is looked for. */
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

/** Its chats with their messages, and its chunks on the drive fleet. */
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

/** What files are counted by. */
export interface Kind {
  path: string;
  place: number;
  by: string;
  /** Also as a number, as the database has it. */
  isForeign: boolean | number;
}

/** Which files may leave the disk. The values stand in this order, and the times before which all that is meant. */
const CHOICES = {
  /** By their upload; by their last access if the drive fleet has them as well; 1 for those without drive days, too. */
  due: 'place > 0 AND at < ? AND (place = 1 OR read < ?) AND (? OR days > 0)',
  /** By their last access; of so many bytes at least. */
  unread: 'place > 0 AND read < ? AND bytes >= ?',
};
type Choice = keyof typeof CHOICES;
/** Those that are nowhere else come first: where the fleet has too few copies, more than one look takes stay here for good. */
const ORDER = { due: 'place > 1, at', unread: 'read' };

/** Reads as a map does, from the disk. */
export class MediaIndex {
  readonly file: string;
  readonly database: Database;
  readonly #disk: LogSync;
  /** What counts of a file while the disk already names others that are about to take its place, by their times. */
  readonly #shown = new Map<string, { entry: MediaIndexEntry | undefined; coming: Set<number> }>();
  /** Last accesses that are not written yet. */
  #touched = new Map<string, number>();
  #saving: NodeJS.Timeout | undefined;

  constructor(file: string) {
    this.file = file;
    this.database = new Database(file);
    this.database.db.exec(`PRAGMA cache_size = -${CACHE_KB}; ${SCHEMA}`);
    this.#disk = createLogSync(file);
    // At once: the folder's disk may come back with another list while this one is in use.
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

  /** In the order in which they came. Others may write in between. */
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

  /** All or nothing; with `isSafe` on the disk when this returns. */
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

  /** Writes over what a failed transaction may have left on the disk. */
  confirm = (): void => this.database.db.exec('PRAGMA user_version = 1');

  /** Resolves once what was written so far is safe on the disk. */
  reached = (): Promise<void> => this.#disk.reached();

  /** Puts an entry in the place of another, or of none; without one the id is forgotten. */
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

  /** Makes an entry safe on the disk that counts once it is shown, or after a crash. The event loop goes on meanwhile. */
  async announce(id: string, entry: MediaIndexEntry): Promise<void> {
    const old = this.#written(id);
    const shown = this.#shown.get(id) ?? { entry: old, coming: new Set() };
    this.#shown.set(id, shown);
    shown.coming.add(entry.at);
    this.transaction(() => this.#write(id, entry, old));
    await this.reached();
  }

  /** After `set`, where something was announced. */
  show(id: string, entry: MediaIndexEntry | undefined): void {
    const shown = this.#shown.get(id);
    if (shown) shown.entry = entry;
  }

  /** Ends what `announce` began. */
  settle(id: string, { at }: Pick<MediaIndexEntry, 'at'>): void {
    const shown = this.#shown.get(id);
    shown?.coming.delete(at);
    if (shown?.coming.size === 0) this.#shown.delete(id);
  }

  /** An access may wait, and be lost: many are written together. */
  touch(id: string, at: number): void {
    this.#touched.set(id, at);
    this.#saving ??= setTimeout(this.#trySaving, SAVE_DELAY_MS).unref();
  }

  /** On a full disk they go with the next: what is to leave it has to be found. */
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

  /** The files of a chat, or of one of its messages: whoever deletes those names no file. */
  filesOf(chat: string, msgId?: string): string[] {
    const first = leadOf(chat, msgId);
    const last = msgId === undefined ? `${first}\u{10ffff}` : first;
    return this.#ids(
      this.database.all`SELECT DISTINCT id FROM leads WHERE name BETWEEN ${first} AND ${last}`,
    );
  }

  /** Whether a file needs this chunk of the drive fleet. */
  needsChunk(chunk: string): boolean {
    return this.database.get`SELECT 1 FROM leads WHERE name = ${chunk}` !== undefined;
  }

  /** Every id under which the file is here: its own, and one for each origin that it came from. */
  copiesOf(id: string): string[] {
    const name = nameOf(id);
    const found = this.database
      .all`SELECT id FROM files WHERE id = ${id} OR (id >= ${`${name}_`} AND id < ${`${name}_g`})`;
    const isCopy = (copy: string) => copy === id || (isForeign(copy) && sharedName(copy) === name);
    return this.#ids(found).filter((copy) => isCopy(copy) && this.has(copy));
  }

  #ids = (rows: readonly Row[]): string[] => rows.map(({ id }) => String(id));

  /** What the drive fleet has as well, oldest access first. Whoever gets one makes something else of it. */
  *cachedCopies(): Generator<[id: string, entry: MediaIndexEntry]> {
    this.#saveTouched();
    for (;;) {
      const row = this.database.get`SELECT * FROM files WHERE place = 3 ORDER BY read LIMIT 1`;
      if (!row) return;
      yield [String(row.id), entryIn(row)];
    }
  }

  /** The oldest first. */
  chosen(choice: Choice, values: readonly number[], limit: number) {
    this.#trySaving();
    // Sorted by the index alone, or each file would be read.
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

  /** Which uploads have become files lately. */
  uploadsSince(at: number): [mark: string, id: string][] {
    const rows = this.database.all`SELECT id, rest ->> '$.up' AS up FROM files WHERE at > ${at}`;
    return rows.flatMap(({ id, up }) => (up === null ? [] : [[String(up), String(id)]]));
  }

  /** Files that are or were in other folders than this one. */
  *elsewhere(path: string): Generator<string> {
    const rows = this.database.prepare('SELECT id FROM files WHERE place > 0 AND path <> ?').iterate(path);
    for (const { id } of rows) yield String(id);
  }

  /** How many files there are of each kind, and their bytes. */
  totals(): (Kind & { files: number; bytes: number })[] {
    const foreign = `?*_${'[0-9a-f]'.repeat(32)}`;
    const rows = this.database
      .all`SELECT path, place, coalesce(by, '') AS by, id GLOB ${foreign} AS isForeign,
      count(*) AS files, sum(bytes) AS bytes FROM files GROUP BY 1, 2, 3, 4`;
    return rows as unknown as ReturnType<MediaIndex['totals']>;
  }

  /** Writes what is still held back; harmless to call twice. */
  close(): void {
    if (!this.isOpen) return;
    this.#trySaving();
    this.#disk.close();
    this.database.close();
  }
}
