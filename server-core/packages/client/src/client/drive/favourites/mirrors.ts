/** Other homeservers that keep the way to users' Favourites, for the day when their own has lost it. One list for a process. */
import { textsOf } from '@tarvesk/wire';
import { DRIVE_MIRRORS } from '../../build.ts';

let inUse: readonly string[] = DRIVE_MIRRORS;

export const mirrorsInUse = (): readonly string[] => inUse;

/** An empty list, or none, brings back the build's own. */
export function setMirrors(bases?: unknown): void {
  const given = textsOf(bases);
  inUse = given.length > 0 ? given : DRIVE_MIRRORS;
}
