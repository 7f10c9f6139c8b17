/** Lists that the tier keeps in the database: changed in memory, and written once for many changes. */
import { errorMessage } from '@tarvesk/basics';
import { textsOf } from '@tarvesk/wire';
import type { MetaKey, Store } from '../store/index.ts';

/** Of the time, a twentieth may go into writing: a list of 200,000 ids takes a tenth of a second. */
const REST = 20;

export type Meta = Pick<Store, '_meta'>;

export class Notes {
  readonly #store: Meta;
  readonly #log: (line: string) => void;
  readonly #changed = new Map<MetaKey, () => string>();
  #timer: NodeJS.Timeout | undefined;
  #lastMs = 0;

  constructor(store: Meta, log: (line: string) => void) {
    this.#store = store;
    this.#log = log;
  }

  read = (key: MetaKey): string | null => this.#store._meta(key);

  /** Soon writes what `text` then gives. */
  changed(key: MetaKey, text: () => string): void {
    this.#changed.set(key, text);
    this.#timer ??= setTimeout(() => this.save(), this.#lastMs * REST).unref();
  }

  /** Writes now what has changed; what fails is tried again with the next change. */
  save(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const began = performance.now();
    for (const [key, text] of this.#changed) {
      try {
        this.#store._meta(key, text());
        this.#changed.delete(key);
      } catch (error) {
        this.#log(`«${key}» не записан: ${errorMessage(error)}`);
      }
    }
    this.#lastMs = performance.now() - began;
  }
}

/** What a key holds; undefined for nothing and for a text that makes no sense. */
export function valueIn(text: string | null): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

/** Ids in the order in which they came, each once. */
export class NotedIds {
  readonly #notes: Notes;
  readonly #key: MetaKey;
  readonly #max: number;
  readonly #ids: Set<string>;

  constructor(notes: Notes, key: MetaKey, max = Number.POSITIVE_INFINITY) {
    this.#notes = notes;
    this.#key = key;
    this.#max = max;
    this.#ids = new Set(textsOf(valueIn(notes.read(key))));
  }

  get size(): number {
    return this.#ids.size;
  }

  [Symbol.iterator] = (): IterableIterator<string> => this.#ids.values();

  /** Of too many, the oldest go. */
  add(ids: Iterable<string>): void {
    this.#change(() => {
      for (const id of ids) this.#ids.add(id);
      for (const id of this.#ids) {
        if (this.#ids.size <= this.#max) break;
        this.#ids.delete(id);
      }
    });
  }

  delete(ids: Iterable<string>): void {
    this.#change(() => {
      for (const id of ids) this.#ids.delete(id);
    });
  }

  clear(): void {
    this.#change(() => this.#ids.clear());
  }

  #change(change: () => void): void {
    change();
    this.#notes.changed(this.#key, () => JSON.stringify([...this.#ids]));
  }
}
