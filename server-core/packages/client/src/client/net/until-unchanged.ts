/** Changes a record that all devices keep at the homeserver, where each write replaces the whole. */
import { CHANGED_MEANWHILE } from '@tarvesk/wire';
import { codeOf } from './request-error.ts';

/** With ten devices that write at once, each gets through within ten tries. */
const TRIES = 10;

/** Reads and writes again when another device wrote in between, so that no change is lost. */
export async function untilUnchanged<T>(readAndWrite: () => Promise<T>): Promise<T> {
  for (let left = TRIES - 1; ; left--) {
    try {
      return await readAndWrite();
    } catch (error) {
      if (left === 0 || codeOf(error) !== CHANGED_MEANWHILE) throw error;
    }
  }
}
