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

export type FoundRelease = Exclude<Awaited<ReturnType<typeof findRelease>>, string>;

/** The release to install, or a text that says why there is none. */
export async function findRelease(profile: NodeProfile, running: string, fetch: Fetch) {
  const { offers, reasons } = await chooseRelease({
    feeds: feedsFor(profile),
    keys: keysFor(profile),
    isOurs: (product) => product === profile.product,
    timeoutMs: FEED_MS,
    fetch,
    texts: { notJson: 'не JSON' },
  });
  const [best] = offers;
  if (!best) return `unreachable: ${reasons.join('; ')}`;
  const { feed, manifest } = best;
  const file = packageOf(manifest);
  if (!file?.url) return 'nofile';
  if (!isNewer(manifest.version, running)) return `актуальная версия v${running}`;
  return { version: String(manifest.version), url: mirrorUrl(feed, file.url), offers };
}
