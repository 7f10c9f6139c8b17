/**
 * Other homeservers that know where users' Favourites are, if their own has forgotten it. All clients of a process share
 * them.
 */
import { textsOf } from '@tarvesk/wire';
import { DRIVE_MIRRORS } from '../../build.ts';

let inUse: readonly string[] = DRIVE_MIRRORS;

export const mirrorsInUse = (): readonly string[] => inUse;

/** Replaces the list of mirrors. An empty one brings back the build's own. */
export function setMirrors(bases?: unknown): void {
  const given = textsOf(bases);
  inUse = given.length > 0 ? given : DRIVE_MIRRORS;
}
