/** Whether the mirrors have a newer release of a node. */
import { isNewer, mirrorUrl, type ReleaseManifest, type ReleasePackage } from '@tarvesk/network/releases';
import { chooseRelease, type Offer } from '../choose-release.ts';
import type { Fetch } from '../fetch-limited.ts';
import { feedsFor, keysFor, type NodeProfile } from './profile.ts';

const FEED_MS = 12_000;

export type UpdateCheckResult =
  | {
      readonly status: 'update';
      readonly version: string;
      readonly notes: string;
      readonly url: string;
      readonly size: number;
      readonly sha256: string | null;
      readonly feed: string;
      /** All mirrors that have it. */
      readonly offers: readonly Offer[];
    }
  | {
      readonly status: 'latest';
      readonly currentVersion: string;
      readonly manifestVersion: string;
      readonly feed: string;
    }
  | { readonly status: 'nofile'; readonly manifestVersion: string; readonly feed: string }
  | { readonly status: 'unreachable'; readonly reason: string };

export function packageOf({ files }: ReleaseManifest): ReleasePackage | undefined {
  const entry = files?.console ?? files?.linux;
  return entry?.url ? entry : undefined;
}

export async function checkUpdate(
  profile: NodeProfile,
  currentVersion: string,
  fetch: Fetch = globalThis.fetch,
): Promise<UpdateCheckResult> {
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
  if (!best) return { status: 'unreachable', reason: reasons.join('; ') };
  const { feed, manifest } = best;
  const version = String(manifest.version);
  const file = packageOf(manifest);
  if (!file?.url) return { status: 'nofile', manifestVersion: version, feed };
  if (!isNewer(version, currentVersion))
    return { status: 'latest', currentVersion, manifestVersion: version, feed };
  return {
    status: 'update',
    version,
    notes: manifest.notes ?? '',
    url: mirrorUrl(feed, file.url),
    size: Number(file.size) || 0,
    sha256: file.sha256 ?? null,
    feed,
    offers,
  };
}
