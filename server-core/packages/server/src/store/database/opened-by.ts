/**
 * Which releases have opened the database. After an update that was taken back, the older one writes as it always did; the
 * next newer one has to carry that over again.
 */
import { cmpVersion } from '@tarvesk/network/releases';
import type { StoreCore } from './core.ts';

/** Whether the last release was older than one that was here before, and this one is not. */
export function follows(core: StoreCore, version: string): boolean {
  const [last, newest] = [core._meta('opened-by'), core._meta('opened-by:newest')];
  return Boolean(last && newest) && cmpVersion(last, newest) < 0 && cmpVersion(version, last) > 0;
}

/** After everything that this release changes in older rows. */
export function noteOpening(core: StoreCore, version: string): void {
  const newest = core._meta('opened-by:newest');
  if (core._meta('opened-by') === version && newest) return;
  core._tx(() => {
    core._meta('opened-by', version);
    if (!newest || cmpVersion(version, newest) > 0) core._meta('opened-by:newest', version);
  });
}
