/** A few values in one JSON file, which the hub can do without: what can't be read or written is told, and no more. */
import { errorMessage, type Fields } from '@tarvesk/basics';
import { readIfPresent, writeFileAtomic } from '@tarvesk/platform';
import type { Log } from '../types.ts';

export class SmallFile {
  readonly #path: string | undefined;
  readonly #log: Log;
  /** Begins the line about a failed write. */
  readonly #failure: string;

  constructor(path: string | undefined, log: Log, failure: string) {
    this.#path = path;
    this.#log = log;
    this.#failure = failure;
  }

  /** Nothing when there is no file, or none that makes sense. */
  read(): Fields | undefined {
    try {
      const text = this.#path && readIfPresent(this.#path);
      return text ? Object(JSON.parse(text)) : undefined;
    } catch {
      return undefined;
    }
  }

  write(value: object): void {
    if (!this.#path) return;
    try {
      writeFileAtomic(this.#path, JSON.stringify(value));
    } catch (error) {
      this.#log(`${this.#failure}: ${errorMessage(error)}`);
    }
  }
}
