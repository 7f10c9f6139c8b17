/**
 * Which releases have opened the database. When an update was taken back, the older release writes rows in its old
 * form, and the next update has to change these once more.
 */
import { cmpVersion } from '@tarvesk/network/releases';
import type { StoreCore } from './core.ts';

/**
 * Notes that this release begins to change older rows; it may fail halfway and be taken back. Tells whether an older
 * release has written since a newer one began.
 */
export function beginOpening(core: StoreCore, version: string): boolean {
  const [last, newest] = [core._meta('opened-by'), core._meta('opened-by:newest')];
  if (!newest || cmpVersion(version, newest) > 0) core._meta('opened-by:newest', version);
  if (!newest) return false;
  return !last || (cmpVersion(last, newest) < 0 && cmpVersion(version, last) > 0);
}

/** Notes that all changes were made. */
export function endOpening(core: StoreCore, version: string): void {
  if (core._meta('opened-by') !== version) core._meta('opened-by', version);
}
