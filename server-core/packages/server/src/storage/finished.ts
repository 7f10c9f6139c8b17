/** Remembers which uploads have become files. A client that got no answer asks again, and must get the same file. */
import { basename } from 'node:path';
import { BoundedMap } from '@tarvesk/basics';
import type { StorageCore } from './core.ts';
import { hashOf } from './foreign.ts';

const REMEMBERED_MS = 24 * 3_600_000;
const MAX_REMEMBERED = 20_000;

/** The mark of an upload. It is stored with the file, so that it is still known after a restart. */
export const uploadMark = (part: string): string => hashOf(basename(part)).slice(0, 20);

export class FinishedUploads {
  readonly #files: BoundedMap<string, Promise<string>>;

  constructor({ index, now }: Pick<StorageCore, 'index' | 'now'>) {
    this.#files = new BoundedMap({ max: MAX_REMEMBERED, ttlMs: REMEMBERED_MS, now });
    for (const [up, id] of index.uploadsSince(now() - REMEMBERED_MS))
      this.#files.set(up, Promise.resolve(id));
  }

  /** The file that the upload has become, or is about to become. */
  get(mark: string): Promise<string> | undefined {
    return this.#files.get(mark);
  }

  /** Notes that an upload is becoming a file. */
  add(mark: string, storing: Promise<string>): Promise<string> {
    this.#files.set(mark, storing);
    storing.catch(() => this.#files.get(mark) === storing && this.#files.delete(mark));
    return storing;
  }

  forget(mark: string): void {
    this.#files.delete(mark);
  }
}
