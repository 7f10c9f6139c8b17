/** The three update mirrors, which carry the same files. */
import { BUILD_SETTINGS } from './build-settings.ts';

/** All are asked; of those that have the newest release the first serves the package. */
const MIRROR_IDS = ['download', 'world', 'ru'] as const;

/** The addresses of one manifest on all mirrors. */
export const feedsOf = (manifestFile: string): string[] =>
  MIRROR_IDS.map((id) => `${BUILD_SETTINGS.mirrors[id]}/update/api/${manifestFile}`);

/**
 * The package on the mirror that served the manifest. Only the file's name is taken from the manifest: its own address
 * names one mirror, which may be the one that can't be reached.
 */
export function mirrorUrl(feed: string, fileUrl: string): string {
  const name = fileUrl.replace(/\?.*$/s, '').split('/').at(-1);
  if (!name) return fileUrl;
  return feed.replace(/\/api\/[^/]*$/, '/').replace(/[^/]*$/, '') + name;
}
