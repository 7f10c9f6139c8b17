/** Keeps a few values in a JSON file. The hub can do without them, so a failed write is only logged. */
import { errorMessage, type Fields } from '@tarvesk/basics';
import { readIfPresent, writeFileAtomic } from '@tarvesk/platform';
import type { Log } from '../types.ts';

export type SmallFile = ReturnType<typeof smallFile>;

/** `failure` is the beginning of the log line about a failed write. */
export const smallFile = (path: string, log: Log, failure: string) => ({
  /** Reads the file. Undefined when it is missing or damaged. */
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
