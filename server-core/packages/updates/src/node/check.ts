/** Whether the mirrors have a newer release of a node. */
import { isNewer, mirrorUrl, type ReleaseManifest, type ReleasePackage } from '@tarvesk/network/releases';
import { chooseRelease } from '../choose-release.ts';
import type { Fetch } from '../fetch-limited.ts';
import { feedsFor, keysFor, type NodeProfile } from './profile.ts';

const FEED_MS = 12_000;

export function packageOf({ files }: ReleaseManifest): ReleasePackage | undefined {
  const entry = files?.console ?? files?.linux;
  return entry?.url ? entry : undefined;
}

export async function checkUpdate(
  profile: NodeProfile,
  currentVersion: string,
  fetch: Fetch = globalThis.fetch,
) {
  const { offers, reasons } = await chooseRelease({
    feeds: feedsFor(profile),
    keys: keysFor(profile),
    isOurs: (product) => product === profile.product,
    packageOf,
    timeoutMs: FEED_MS,
    fetch,
    texts: { notJson: 'не JSON' },
  });
  const [best] = offers;
  if (!best) return { status: 'unreachable', reason: reasons.join('; ') } as const;
  const { feed, manifest } = best;
  const version = String(manifest.version);
  const file = packageOf(manifest);
  if (!file?.url) return { status: 'nofile', manifestVersion: version, feed } as const;
  if (!isNewer(version, currentVersion))
    return { status: 'latest', currentVersion, manifestVersion: version, feed } as const;
  return {
    status: 'update' as const,
    version,
    notes: manifest.notes ?? '',
    url: mirrorUrl(feed, file.url),
    size: Number(file.size) || 0,
    sha256: file.sha256 ?? null,
    feed,
    /** All mirrors that have it. */
    offers,
  };
}
