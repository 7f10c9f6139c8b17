/** For what devices keep together at the homeserver, and each replaces as a whole. */
import { CHANGED_MEANWHILE } from '@tarvesk/wire';
import { codeOf } from './request-error.ts';

/** An account has ten devices at most, and each time one of them gets through. */
const TRIES = 10;

/** Reads and writes anew when another device wrote in between: what it has changed must not get lost. */
export async function untilUnchanged<T>(readAndWrite: () => Promise<T>): Promise<T> {
  for (let left = TRIES - 1; ; left--) {
    try {
      return await readAndWrite();
    } catch (error) {
      if (left === 0 || codeOf(error) !== CHANGED_MEANWHILE) throw error;
    }
  }
}
