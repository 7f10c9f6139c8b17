/** The chunks that other nodes keep on our drives, with their coordinators' notes: on disk, for the day one of them is gone. */
import type { Note } from '../inheritance/notes.ts';
import { isChunkId, type Log } from '../types.ts';
import { RecordFile } from './record-file.ts';

const SAVE_DELAY_MS = 2000;
/** One chunk may have been put through several nodes. */
const MAX_NOTES = 8;

export class HeldForOthers {
  readonly #notes = new Map<string, readonly Note[]>();
  /** Names that many notes repeat, each once in memory. */
  readonly #texts = new Map<string, string>();
  readonly #file: RecordFile;

  constructor(path: string | undefined, log: Log) {
    const notes = this.#notes;
    const readRecord = (chunkId: string, value: unknown) => {
      if (isChunkId(chunkId) && Array.isArray(value)) notes.set(chunkId, value.map(this.#compact));
    };
    this.#file = new RecordFile({
      path,
      delayMs: SAVE_DELAY_MS,
      log,
      failure: '[drive] записи о чужих чанках не сохранены: ',
      format: {
        tail: '}}',
        // biome-ignore lint/correctness/useYield: this head needs no look at the records.
        *head() {
          return '{"v":1,"chunks":{';
        },
        ids: () => notes.keys(),
        line: (chunkId) =>
          notes.has(chunkId) ? `"${chunkId}":${JSON.stringify(notes.get(chunkId))}` : undefined,
        readWhole(file) {
          const { chunks } = Object(file);
          if (typeof chunks !== 'object') throw new Error('нет списка чанков');
          for (const [chunkId, value] of Object.entries(chunks ?? {})) readRecord(chunkId, value);
        },
        readRecord,
        logged: (chunkId) => JSON.stringify(notes.get(chunkId) ?? null),
        replay(chunkId, value) {
          notes.delete(chunkId);
          readRecord(chunkId, value);
        },
      },
    });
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
    if (others.length >= MAX_NOTES) return;
    this.#set(chunkId, [...others, this.#compact(note)]);
    this.#file.commitSoon();
  }

  remove(chunkId: string, node: string): void {
    this.#set(
      chunkId,
      this.of(chunkId).filter((note) => note.node !== node),
    );
    this.#file.commitSoon();
  }

  close = (): Promise<void> => this.#file.close();

  #set(chunkId: string, notes: readonly Note[]): void {
    if (notes.length > 0) this.#notes.set(chunkId, notes);
    else this.#notes.delete(chunkId);
    this.#file.changed(chunkId);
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
