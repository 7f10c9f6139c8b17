/**
 * Saves a list as one JSON file, in short steps. The first change is written at once, and later ones together after a
 * pause, since strangers can cause any number of changes.
 */
import { type FileHandle, open, rename, rm } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { errorMessage } from '@tarvesk/basics';

const PAUSE_MS = 5000;
/** After a write, the pause lasts at least so many times as long as the write took. */
const REST = 50;
const ITEMS_A_STEP = 500;

export interface SavedListOptions {
  path: string;
  items: () => Iterable<unknown>;
  log: (line: string) => void;
}

export class SavedList {
  readonly #options: SavedListOptions;
  #isChanged = false;
  #nextAt = 0;
  #writing: Promise<void> | undefined;
  readonly #closed = new AbortController();

  constructor(options: SavedListOptions) {
    this.#options = options;
  }

  changed(): void {
    this.#isChanged = true;
    this.#writing ??= this.#writeChanges();
  }

  /** Writes the last changes. */
  async close(): Promise<void> {
    this.#closed.abort();
    await this.#writing;
  }

  async #writeChanges(): Promise<void> {
    const { signal } = this.#closed;
    while (this.#isChanged) {
      const pause = Math.max(0, this.#nextAt - performance.now());
      await wait(pause, undefined, { ref: false, signal }).catch(() => {});
      const began = performance.now();
      await this.#write();
      const took = performance.now() - began;
      this.#nextAt = performance.now() + Math.max(PAUSE_MS, took * REST);
    }
    this.#writing = undefined;
  }

  /** Writes the file. The old one stays until the new one is whole. Never throws: the next change tries again. */
  async #write(): Promise<void> {
    this.#isChanged = false;
    const { path, log } = this.#options;
    const temporary = `${path}.tmp`;
    try {
      const file = await open(temporary, 'w', 0o600);
      try {
        await this.#writeItems(file);
        await file.sync();
      } finally {
        await file.close();
      }
      await rename(temporary, path);
    } catch (error) {
      log(`${path} не записан: ${errorMessage(error)}`);
      await rm(temporary, { force: true }).catch(() => {});
    }
  }

  async #writeItems(file: FileHandle): Promise<void> {
    let text = '[';
    let count = 0;
    for (const item of this.#options.items()) {
      if (count++ > 0) text += ',';
      text += JSON.stringify(item);
      if (count % ITEMS_A_STEP !== 0) continue;
      await file.write(text);
      text = '';
    }
    await file.write(`${text}]`);
  }
}
