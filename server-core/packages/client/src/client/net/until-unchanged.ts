/** Changes a record on the homeserver that all devices of the user share. Each write replaces the whole record. */
import { CHANGED_MEANWHILE } from '@tarvesk/wire';
import { codeOf } from './request-error.ts';

/** So often a change is tried. Also when ten devices write at once, each of them gets through. */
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
