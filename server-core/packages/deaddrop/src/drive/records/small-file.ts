/** A few values in one JSON file, which the hub can do without: what can't be read or written is told, and no more. */
import { errorMessage, type Fields } from '@tarvesk/basics';
import { readIfPresent, writeFileAtomic } from '@tarvesk/platform';
import type { Log } from '../types.ts';

export type SmallFile = ReturnType<typeof smallFile>;

/** `failure` begins the line about a failed write. */
export const smallFile = (path: string, log: Log, failure: string) => ({
  /** Nothing when there is no file, or none that makes sense. */
  read(): Fields | undefined {
    try {
      return Object(JSON.parse(readIfPresent(path) ?? ''));
    } catch {
      return undefined;
    }
  },

  write(value: object): void {
    try {
      writeFileAtomic(path, JSON.stringify(value));
    } catch (error) {
      log(`${failure}: ${errorMessage(error)}`);
    }
  },
});
