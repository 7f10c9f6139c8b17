/** The chunks that other nodes keep on our drives, with their coordinators' notes: on disk, for the day one of them is gone. */
import { OwnerBook } from '@tarvesk/basics';
import type { RecordTable } from '@tarvesk/platform';
import type { Note } from '../inheritance/notes.ts';
import { isChunkId, type Log } from '../types.ts';
import { openRecords } from './former-file.ts';

/** One chunk may have been put through several nodes. */
const MAX_NOTES = 8;
/** Of one coordinator. Copies beyond it are kept, but nobody goes on with them should it be gone for good. */
const MAX_OF_ONE = 500_000;

export class HeldForOthers {
  readonly #notes = new Map<string, readonly Note[]>();
  /** Names that many notes repeat, each once in memory. */
  readonly #texts = new Map<string, string>();
  readonly #table: RecordTable;
  readonly #shares = new OwnerBook({ bytes: Number.POSITIVE_INFINITY, entries: MAX_OF_ONE });

  constructor(path: string | undefined, log: Log) {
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

  drives(): Set<string> {
    const ids = new Set<string>();
    for (const notes of this.#notes.values())
      for (const { drives } of notes) for (const id of drives) ids.add(id);
    return ids;
  }

  /** May be walked while notes change. */
  [Symbol.iterator](): Iterator<[string, readonly Note[]]> {
    return this.#notes.entries();
  }

  /** A coordinator's latest note replaces its former one. */
  keep(chunkId: string, note: Note): void {
    const others = this.of(chunkId).filter(({ node }) => node !== note.node);
    const isNew = others.length === this.of(chunkId).length;
    if (others.length >= MAX_NOTES || (isNew && !this.#shares.hasRoom(note.node, 0))) return;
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

  #count(notes: readonly Note[], entries: 1 | -1): void {
    for (const { node } of notes) this.#shares.change(node, { entries });
  }

  #once = (text: string): string => {
    const known = this.#texts.get(text);
    if (known === undefined) this.#texts.set(text, text);
    return known ?? text;
  };

  #compact = ({ node, owners, drives, at }: Note): Note => ({
    node: this.#once(node),
    owners: owners.map(this.#once),
    drives: drives.map(this.#once),
    at,
  });
}
