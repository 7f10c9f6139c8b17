/** Asks all mirrors at once and takes the newest release that the maintainers have signed. */
import {
  cmpVersion,
  feedsOf,
  isExpired,
  isNewer,
  type ReleaseManifest,
  verifyManifest,
} from '@tarvesk/network/releases';
import { type Fetch, fetchManifest, reasonOf } from './fetch-limited.ts';

export interface Offer {
  readonly feed: string;
  readonly manifest: ReleaseManifest;
}

export interface Asking {
  readonly feeds: readonly string[];
  readonly keys: string | readonly string[];
  readonly isOurs: (product: string) => boolean;
  readonly timeoutMs: number;
  readonly fetch: Fetch;
  readonly texts?: { readonly unsigned?: string; readonly notJson?: string };
}

/** The mirrors that the text `listed` names, separated by commas. Without a text, the network's own. */
export const namedFeeds = (listed: string | undefined, manifestFile: string): string[] =>
  (listed ? listed.split(',') : feedsOf(manifestFile)).map((feed) => feed.trim()).filter(Boolean);

async function judge(feed: string, asking: Asking): Promise<Offer | string> {
  const { texts = {} } = asking;
  try {
    const manifest = await fetchManifest(feed, asking);
    if (!verifyManifest(manifest, asking.keys))
      return texts.unsigned ?? 'манифест НЕ подписан ключом мейнтейнера';
    if (manifest.product && !asking.isOurs(String(manifest.product))) return 'чужой продукт';
    if (isExpired(manifest, Date.now())) return 'манифест просрочен';
    return { feed, manifest };
  } catch (error) {
    return error instanceof SyntaxError && texts.notJson ? texts.notJson : reasonOf(error);
  }
}

export async function chooseRelease(asking: Asking) {
  const answers = await Promise.all(
    asking.feeds.map(async (feed) => ({ feed, answer: await judge(feed, asking) })),
  );
  const valid = answers.flatMap(({ answer }) => (typeof answer === 'string' ? [] : answer));
  const ranked = valid.toSorted((a, b) => cmpVersion(b.manifest.version, a.manifest.version));
  const [best] = ranked;
  return {
    /** The newest release, as offered by each mirror that has it, in the order in which they are tried. */
    offers: ranked.filter(({ manifest }) => !isNewer(best?.manifest.version, manifest.version)),
    /** Why the manifests of the other mirrors don't count. */
    reasons: answers.flatMap(({ feed, answer }) => (typeof answer === 'string' ? `${feed}: ${answer}` : [])),
  };
}
