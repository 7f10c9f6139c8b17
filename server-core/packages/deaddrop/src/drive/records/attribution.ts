/** Knows which owners need which chunks, and how much room each owner takes up. */

import type { RecordTable } from '@tarvesk/platform';
import { isChunkId } from '../types.ts';
import { openRecords } from './former-file.ts';

interface Reference {
  /** The owner's name, with the homeserver's key under which the chunk was uploaded, if any (see `underKey`). */
  readonly owner: string;
  /** How many uploads of the owner still need the chunk. */
  readonly count: number;
}

interface AttributionRecord {
  /** The chunk's size; 0 until it is uploaded here. */
  size: number;
  /** Most chunks have one owner. A list takes much less memory than a map. */
  owners: readonly Reference[];
  /** When the chunk was last uploaded, so that a clean-up spares files that are just being stored. */
  putAt?: number;
}

export type Released = 'not-held' | 'still-held' | 'last';

const MAX_CLAIMED_AHEAD = 100_000;

export class Attribution {
  readonly #chunks = new Map<string, AttributionRecord>();
  readonly #bytesOf = new Map<string, number>();
  /** One shared reference for each owner who needs a chunk once, as most do. Sharing saves memory. */
  readonly #single = new Map<string, Reference>();
  readonly #table: RecordTable;
  /** How many chunks have an owner, but were never uploaded here. */
  #unsized = 0;

  constructor(path: string, log: (line: string) => void) {
    this.#table = openRecords({
      path,
      load: this.#load,
      valueOf: (chunkId) => {
        const record = this.#chunks.get(chunkId);
        if (!record) return undefined;
        const counts = record.owners.map(({ owner, count }) => [owner, count]);
        return { size: record.size, owners: Object.fromEntries(counts), putAt: record.putAt };
      },
      log,
      failure: '[drive] владельцы чанков не записаны: ',
    });
    for (const { size, owners } of this.#chunks.values()) {
      if (size === 0) this.#unsized++;
      for (const { owner } of owners) this.#account(owner, size);
    }
  }

  /** Whether records may be missing because their file was damaged. A chunk without an owner may be needed then. */
  get isDamaged(): boolean {
    return this.#table.isDamaged;
  }

  get owners(): number {
    return this.#bytesOf.size;
  }

  ids = (): Iterable<string> => this.#chunks.keys();
  has = (chunkId: string): boolean => this.#chunks.has(chunkId);
  isOwner = (name: string): boolean => this.#bytesOf.has(name);
  usage = (owner: string): number => this.#bytesOf.get(owner) ?? 0;
  sizeOf = (chunkId: string): number => this.#chunks.get(chunkId)?.size ?? 0;
  putAt = (chunkId: string): number | undefined => this.#chunks.get(chunkId)?.putAt;
  ownersOf = (chunkId: string): string[] => this.#chunks.get(chunkId)?.owners.map(({ owner }) => owner) ?? [];

  isHeldBy = (chunkId: string, owner: string): boolean => this.#countOf(chunkId, owner) > 0;

  #countOf = (chunkId: string, owner: string): number =>
    this.#chunks.get(chunkId)?.owners.find((held) => held.owner === owner)?.count ?? 0;

  /**
   * Yields the chunks held under any of the names, and undefined for each other chunk, so that the caller can pause.
   */
  *heldBy(names: readonly string[]): Generator<string | undefined> {
    for (const [chunkId, { owners }] of this.#chunks) {
      yield owners.some(({ owner }) => names.includes(owner)) ? chunkId : undefined;
    }
  }

  /**
   * The name under which a chunk counts for its owner. If he uploaded it without a key before, that name stays, or the
   * chunk would count twice.
   */
  #nameFor(chunkId: string, name: string): string {
    const [keyless = name] = name.split('\n');
    return this.isHeldBy(chunkId, keyless) ? keyless : name;
  }

  /** Notes one more upload of the chunk. Returns the owner's name in the records. */
  attribute(chunkId: string, name: string, size: number): string {
    const owner = this.#nameFor(chunkId, name);
    const record = this.#recordOf(chunkId);
    if (record.size === 0 && size > 0) {
      record.size = size;
      this.#unsized--;
      for (const held of record.owners) this.#account(held.owner, size);
    }
    record.putAt = Date.now();
    this.#setCount(chunkId, record, owner, this.#countOf(chunkId, owner) + 1);
    return owner;
  }

  /**
   * Notes the owner as a holder of the chunk; true when he wasn't one before. Owners also list chunks that are on other
   * nodes: of these only a limited number is noted.
   */
  claim(chunkId: string, name: string, isHere: (chunkId: string) => boolean): boolean {
    const owner = this.#nameFor(chunkId, name);
    if (this.isHeldBy(chunkId, owner)) return false;
    if (this.#unsized >= MAX_CLAIMED_AHEAD && !this.has(chunkId) && !isHere(chunkId)) return false;
    this.#setCount(chunkId, this.#recordOf(chunkId), owner, 1);
    return true;
  }

  /** Gives back one upload of the owner, or all of them. The record goes with the last owner. */
  release(chunkId: string, owner: string, { all = false } = {}): Released {
    const record = this.#chunks.get(chunkId);
    const held = this.#countOf(chunkId, owner);
    if (!record || held === 0) return 'not-held';
    const left = all ? 0 : held - 1;
    this.#setCount(chunkId, record, owner, left);
    if (left > 0) return 'still-held';
    if (record.owners.length === 0) {
      this.#chunks.delete(chunkId);
      if (record.size === 0) this.#unsized--;
    }
    return 'last';
  }

  commit = (): Promise<void> => this.#table.commit();
  commitSoon = (): void => this.#table.commitSoon();
  close = (): Promise<void> => this.#table.close();

  #recordOf(chunkId: string): AttributionRecord {
    const known = this.#chunks.get(chunkId);
    if (known) return known;
    const record: AttributionRecord = { size: 0, owners: [] };
    this.#chunks.set(chunkId, record);
    this.#unsized++;
    return record;
  }

  #setCount(chunkId: string, record: AttributionRecord, owner: string, count: number): void {
    const before = record.owners.length;
    const others = record.owners.filter((held) => held.owner !== owner);
    record.owners = count > 0 ? [...others, this.#reference(owner, count)] : others;
    this.#account(owner, record.size * (record.owners.length - before));
    this.#table.changed(chunkId);
  }

  #reference(owner: string, count: number): Reference {
    if (count !== 1) return { owner, count };
    const known = this.#single.get(owner) ?? { owner, count };
    this.#single.set(owner, known);
    return known;
  }

  #account(owner: string, bytes: number): void {
    const total = this.usage(owner) + bytes;
    if (total > 0) {
      this.#bytesOf.set(owner, total);
      return;
    }
    this.#bytesOf.delete(owner);
    this.#single.delete(owner);
  }

  #load = (chunkId: string, value: unknown): void => {
    this.#chunks.delete(chunkId);
    if (!isChunkId(chunkId) || typeof value !== 'object' || value === null) return;
    const { size, owners, putAt } = value as { size?: unknown; owners?: unknown; putAt?: unknown };
    const references = Object.entries(owners ?? {})
      .filter(([owner, count]) => owner && Number(count) > 0)
      .map(([owner, count]) => this.#reference(owner, Number(count)));
    if (references.length === 0) return;
    const time = Number(putAt) || undefined;
    this.#chunks.set(chunkId, { size: Number(size) || 0, owners: references, ...(time && { putAt: time }) });
  };
}
