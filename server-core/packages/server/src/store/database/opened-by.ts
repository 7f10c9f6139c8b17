/**
 * Which releases have opened the database. After an update that was taken back, the older one writes as it always did; the
 * next newer one has to carry that over again.
 */
import { cmpVersion } from '@tarvesk/network/releases';
import type { StoreCore } from './core.ts';

/**
 * Before anything that this release changes in older rows: it may fail halfway, and the older one be taken back. Tells
 * whether an older release has written since a newer one began.
 */
export function beginOpening(core: StoreCore, version: string): boolean {
  const [last, newest] = [core._meta('opened-by'), core._meta('opened-by:newest')];
  if (!newest || cmpVersion(version, newest) > 0) core._meta('opened-by:newest', version);
  if (!newest) return false;
  return !last || (cmpVersion(last, newest) < 0 && cmpVersion(version, last) > 0);
}

/** After all of it. */
export function endOpening(core: StoreCore, version: string): void {
  if (core._meta('opened-by') !== version) core._meta('opened-by', version);
}
