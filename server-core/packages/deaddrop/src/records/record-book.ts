/** Keeps the newest signed record of each node or homeserver, in the order in which they became known. */
import { nextTurn } from '@tarvesk/crypto/next-turn';
import { isFromFuture } from '@tarvesk/network';
import { readIfPresent } from '@tarvesk/platform';
import { SavedList } from './saved-list.ts';

export interface RecordEntry<Record> {
  record: Record;
  firstSeen: number;
  lastSeen: number;
}

export interface RecordKind<Record> {
  /** Reads the author's id or domain from a value that is not checked yet. */
  idOf(value: Partial<Record>): unknown;
  isRecord(value: unknown): value is Record;
  /** Whether the value is a record that its author has signed. */
  verify(value: unknown): value is Record;
  /** Whether a newer record may take the place of the held one. */
  mayFollow?(held: Record, next: Record): boolean;
  /** Whether the record stays longer than others when the book is full. */
  isWanted?(record: Record): boolean;
  max: number;
}

export interface RecordBookOptions {
  path: string;
  now?: (() => number) | undefined;
  log: (line: string) => void;
}

/** How many signatures are checked before requests are served again. */
const CHECKED_A_TURN = 32;
/** A full book drops this part of its records at once. Finding the oldest ones takes a pass over all. */
const MAKE_ROOM = 1 / 100;

export class RecordBook<Record extends { addedAt: number }> {
  readonly #kind: RecordKind<Record>;
  protected readonly now: () => number;
  readonly #entries = new Map<string, RecordEntry<Record>>();
  readonly #file: SavedList;

  constructor(kind: RecordKind<Record>, { path, now = Date.now, log }: RecordBookOptions) {
    this.#kind = kind;
    this.now = now;
    this.#file = new SavedList({ path, items: () => this.#entries.values(), log });
    for (const entry of savedEntries(path)) {
      const { record, firstSeen, lastSeen } = (entry ?? {}) as Partial<RecordEntry<unknown>>;
      // The signature was checked when the record came. To check all of them again would delay the start by half a
      // minute.
      if (!kind.isRecord(record) || isFromFuture(record, now())) continue;
      const seen = (at: unknown) => (typeof at === 'number' ? Math.min(at, now()) : 0);
      this.#entries.set(String(kind.idOf(record)), {
        record,
        firstSeen: seen(firstSeen),
        lastSeen: seen(lastSeen),
      });
    }
  }

  get size(): number {
    return this.#entries.size;
  }

  get list(): Record[] {
    return Array.from(this.#entries.values(), ({ record }) => record);
  }

  /** The records that stay longest when the book is full. */
  get wanted(): Record[] {
    const { isWanted } = this.#kind;
    return isWanted ? this.list.filter(isWanted) : [];
  }

  entries = (): Iterable<RecordEntry<Record>> => this.#entries.values();
  get = (id: string): Record | undefined => this.#entries.get(id)?.record;
  close = (): Promise<void> => this.#file.close();

  protected forget(id: string): void {
    this.#entries.delete(id);
  }

  /** Takes in a record. False when it is not valid, or has another key than its author is known by. */
  upsert(value: unknown): boolean {
    const id = this.#acceptable(value);
    if (id === undefined) return false;
    const record = value as Record;
    const held = this.#entries.get(id);
    const now = this.now();
    if (!held) {
      this.#makeRoom();
      this.#entries.set(id, { record, firstSeen: now, lastSeen: now });
    } else {
      if (this.#kind.mayFollow?.(held.record, record) === false) return false;
      if (record.addedAt >= held.record.addedAt) held.record = record;
      held.lastSeen = now;
    }
    this.#file.changed();
    return true;
  }

  /** Takes in records, and returns how many were accepted. */
  async upsertMany(values: unknown): Promise<number> {
    let taken = 0;
    let checked = 0;
    for (const value of Array.isArray(values) ? values : []) {
      if (this.upsert(value)) taken++;
      if (++checked % CHECKED_A_TURN === 0) await nextTurn();
    }
    return taken;
  }

  /**
   * Takes the new records from another node's list. Old ones are skipped, or two nodes would pass the record of a dead
   * node to each other for ever.
   */
  learn(values: unknown): Promise<number> {
    const news = (Array.isArray(values) ? values : []).filter((value: unknown) => {
      const held = this.#entries.get(String(this.#kind.idOf(Object(value))));
      return !held || Number(Object(value).addedAt) > held.record.addedAt;
    });
    return this.upsertMany(news);
  }

  #acceptable(value: unknown): string | undefined {
    if (!this.#kind.verify(value) || isFromFuture(value, this.now())) return undefined;
    return String(this.#kind.idOf(value));
  }

  #makeRoom(): void {
    const { max, isWanted = () => false } = this.#kind;
    if (this.#entries.size < max) return;
    const leaving = [...this.#entries]
      .map(([id, { record, lastSeen }]) => ({ id, lastSeen, wanted: Number(isWanted(record)) }))
      .sort((a, b) => a.wanted - b.wanted || a.lastSeen - b.lastSeen)
      .slice(0, Math.ceil(max * MAKE_ROOM));
    for (const { id } of leaving) this.#entries.delete(id);
  }
}

/** A damaged file counts as empty: nodes and homeservers announce themselves again. */
function savedEntries(path: string): unknown[] {
  try {
    const saved: unknown = JSON.parse(readIfPresent(path) ?? '[]');
    return Array.isArray(saved) ? saved : [];
  } catch {
    return [];
  }
}
