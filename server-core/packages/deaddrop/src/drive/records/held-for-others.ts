/**
 * Keeps the notes that other nodes sent with copies of their chunks. When such a node is gone for good, its chunks are
 * taken over by these notes.
 */
import { getHeapStatistics } from 'node:v8';
import { BoundedMap } from '@tarvesk/basics';
import type { RecordTable } from '@tarvesk/platform';
import type { Note } from '../inheritance/notes.ts';
import { isChunkId, type Log } from '../types.ts';
import { openRecords } from './former-file.ts';

/** The most notes for one chunk. A chunk has several when it was uploaded through several nodes. */
const MAX_NOTES = 8;
/** The part of the program's memory that all notes may take. */
const MEMORY_SHARE = 1 / 4;
const MAX_TEXTS = 100_000;

const sizeOf = ({ owners, drives }: Note): number =>
  [...owners, ...drives].reduce((sum, { length }) => sum + length, 500);

export class HeldForOthers {
  readonly #notes = new Map<string, readonly Note[]>();
  /** Ids and names that many notes repeat. Each is in memory once. */
  readonly #texts = new BoundedMap<string, string>({ max: MAX_TEXTS });
  readonly #table: RecordTable;
  readonly #most: number;
  #bytes = 0;

  constructor(path: string, log: Log, most = getHeapStatistics().heap_size_limit * MEMORY_SHARE) {
    this.#most = most;
    const notes = this.#notes;
    this.#table = openRecords({
      path,
      load: (chunkId, value) => {
        notes.delete(chunkId);
        if (isChunkId(chunkId) && Array.isArray(value)) notes.set(chunkId, value.map(this.#compact));
      },
      valueOf: (chunkId) => notes.get(chunkId),
      log,
      failure: '[drive] записи о чужих чанках не сохранены: ',
    });
    for (const held of notes.values()) this.#count(held, 1);
  }

  of = (chunkId: string): readonly Note[] => this.#notes.get(chunkId) ?? [];

  coordinators(): Set<string> {
    const ids = new Set<string>();
    for (const notes of this.#notes.values()) for (const { node } of notes) ids.add(node);
    return ids;
  }

  drives(): Set<string> {
    const ids = new Set<string>();
    for (const notes of this.#notes.values())
      for (const { drives } of notes) for (const id of drives) ids.add(id);
    return ids;
  }

  /** Notes may change while a caller goes through them. */
  [Symbol.iterator](): Iterator<[string, readonly Note[]]> {
    return this.#notes.entries();
  }

  hasRoomFor = (note: Note): boolean => this.#bytes + sizeOf(note) <= this.#most;

  /** Keeps a coordinator's latest note in place of its former one. */
  keep(chunkId: string, note: Note): void {
    const others = this.of(chunkId).filter(({ node }) => node !== note.node);
    if (others.length >= MAX_NOTES) return;
    this.#set(chunkId, [...others, this.#compact(note)]);
    this.#table.commitSoon();
  }

  remove(chunkId: string, node: string): void {
    this.#set(
      chunkId,
      this.of(chunkId).filter((note) => note.node !== node),
    );
    this.#table.commitSoon();
  }

  close = (): Promise<void> => this.#table.close();

  #set(chunkId: string, notes: readonly Note[]): void {
    this.#count(this.of(chunkId), -1);
    this.#count(notes, 1);
    if (notes.length > 0) this.#notes.set(chunkId, notes);
    else this.#notes.delete(chunkId);
    this.#table.changed(chunkId);
  }

  #count(notes: readonly Note[], sign: 1 | -1): void {
    for (const note of notes) this.#bytes += sign * sizeOf(note);
  }

  #once = (text: string): string => {
    const known = this.#texts.get(text);
    if (known === undefined) this.#texts.set(text, text);
    return known ?? text;
  };

  #compact = ({ node, owners, drives, at, isFree }: Note): Note => ({
    node: this.#once(node),
    owners: owners.map(this.#once),
    drives: drives.map(this.#once),
    at,
    ...(isFree && { isFree }),
  });
}
