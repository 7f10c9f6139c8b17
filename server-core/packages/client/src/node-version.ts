/** The version label of a user's own node, and whether a newer release exists. */
import { cmpVer } from './text/versions.ts';

export { cmpVer };

type Version = string | number | null | undefined;

export function nodeVerInfo(nodeVer: Version, latest: Version): { ver: string; outdated: boolean } {
  const version = String(nodeVer ?? '').trim();
  if (!version) return { ver: '', outdated: false };
  return { ver: `v${version.replace(/^v/i, '')}`, outdated: Boolean(latest) && cmpVer(version, latest) < 0 };
}
