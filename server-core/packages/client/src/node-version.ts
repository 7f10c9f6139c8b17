/** The version label of a user's own node, and whether a newer release exists. */
import { compareNumbers } from './text/versions.ts';

type Version = string | number | null | undefined;

const bare = (version: Version): string => String(version ?? '').replace(/^v/i, '');

/** 1 when a is newer, -1 when it is older. */
export const cmpVer = (a: Version, b: Version): -1 | 0 | 1 => compareNumbers(bare(a), bare(b));

export function nodeVerInfo(nodeVer: Version, latest: Version): { ver: string; outdated: boolean } {
  const version = String(nodeVer ?? '').trim();
  if (!version) return { ver: '', outdated: false };
  return { ver: `v${bare(version)}`, outdated: Boolean(latest) && cmpVer(version, latest) < 0 };
}
