/** Which mirrors a homeserver asks: all, those that its operator lists, or the one that the administrator chose. */
import { isDeepStrictEqual } from 'node:util';
import { BUILD_SETTINGS, feedsOf } from '@tarvesk/network/releases';

const MANIFEST = 'manifest-server-headless.json';
const { mirrors, formerMirror } = BUILD_SETTINGS;

export const DEFAULT_FEEDS: readonly string[] = feedsOf(MANIFEST);

/** Earlier releases wrote these mirrors into settings files as defaults. No operator has chosen them. */
const OLD_DEFAULT_FEEDS: readonly (readonly string[])[] = [
  [mirrors.world, formerMirror].map((base) => `${base}/download/${MANIFEST}`),
  [mirrors.world, mirrors.ru].map((base) => `${base}/update/api/${MANIFEST}`),
];

const labelled = (id: 'download' | 'ru' | 'world', region: string) => ({
  id,
  label: `${new URL(mirrors[id]).host} · ${region}`,
  base: mirrors[id],
});

export const UPDATE_MIRRORS = [
  { id: 'auto', label: 'Авто (все зеркала)', base: '' },
  labelled('download', 'RU'),
  labelled('ru', 'RU'),
  labelled('world', 'EU'),
] as const;

export function configuredFeeds(updateFeeds: readonly string[] | null | undefined): readonly string[] {
  if (!Array.isArray(updateFeeds) || updateFeeds.length === 0) return DEFAULT_FEEDS;
  return OLD_DEFAULT_FEEDS.some((old) => isDeepStrictEqual(old, updateFeeds)) ? DEFAULT_FEEDS : updateFeeds;
}

export const mirrorOf = (chosen: unknown): (typeof UPDATE_MIRRORS)[number] =>
  UPDATE_MIRRORS.find(({ id }) => id === chosen) ?? UPDATE_MIRRORS[0];

export function activeFeeds(feeds: readonly string[], chosen: unknown): readonly string[] {
  const { base } = mirrorOf(chosen);
  if (!base) return feeds;
  return [feeds.find((feed) => feed.startsWith(`${base}/`)) ?? `${base}/update/api/${MANIFEST}`];
}
