/** The three update mirrors, which carry the same files. */
import { BUILD_SETTINGS } from './build-settings.ts';

/** An updater asks all mirrors, and takes the package from the first one that has the newest release. */
const MIRROR_IDS = ['download', 'world', 'ru'] as const;

/** The addresses of one manifest on all mirrors. */
export const feedsOf = (manifestFile: string): string[] =>
  MIRROR_IDS.map((id) => `${BUILD_SETTINGS.mirrors[id]}/update/api/${manifestFile}`);

/**
 * The address of a package on the mirror that served the manifest. The address in the manifest names one fixed mirror,
 * which this machine may be unable to reach.
 */
export function mirrorUrl(feed: string, fileUrl: string): string {
  const name = fileUrl.replace(/\?.*$/s, '').split('/').at(-1);
  if (!name) return fileUrl;
  return feed.replace(/\/api\/[^/]*$/, '/').replace(/[^/]*$/, '') + name;
}
