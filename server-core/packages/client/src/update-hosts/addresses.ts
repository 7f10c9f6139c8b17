/** Where hosts look for updates and for the wallet service, in the order that suits the user's place. */
import { BUILD_SETTINGS } from '@tarvesk/network/releases';
import { BANK_BASE } from '../client/build.ts';
import type { BankBases, UpdateBases } from '../entry-points/document.ts';
import { looksRussian, type UpdateSignals } from './region.ts';

const { download, ru, world } = BUILD_SETTINGS.mirrors;

/** Both tables may change while the program runs: a signed document names new addresses. So nobody keeps a copy. */
export const UPDATE_BASES: UpdateBases = {
  main: `${download}/update`,
  ru: `${ru}/update`,
  world: `${world}/update`,
};
export const BANK_BASES: BankBases = { direct: BANK_BASE, ru: '' };

export function updateBases(signals?: UpdateSignals): string[] {
  const { main, ru, world } = UPDATE_BASES;
  return looksRussian(signals) ? [main, ru, world] : [world, main, ru];
}

/** Without those that this build doesn't know. */
export function bankBases(signals?: UpdateSignals): string[] {
  const { direct, ru } = BANK_BASES;
  return (looksRussian(signals) ? [ru, direct] : [direct, ru]).filter(Boolean);
}

/** The addresses of a manifest. `extra` are a host's own older ones. */
export function manifestUrls(file: string, signals?: UpdateSignals, extra: readonly string[] = []): string[] {
  const name = file.replace(/^\//, '');
  // The second place is where a manifest lies that was published into the wrong folder.
  const usual = updateBases(signals).flatMap((base) => [`${base}/api/${name}`, `${base}/${name}`]);
  return [...new Set([...usual, ...extra.filter(Boolean)])];
}

const withoutQuery = (url: string): string => url.replace(/\?.*$/s, '');

/** The update folder to which a manifest's address belongs. */
export const baseOfFeed = (feed: string): string =>
  withoutQuery(feed)
    .replace(/\/+$/, '')
    .replace(/(\/api)?\/[^/]*$/, '');

/** A signed manifest names files on one mirror; this is the same file on another. */
export function rehost(url: string, base: string): string {
  const folder = base.replace(/\/+$/, '');
  const path = withoutQuery(url).split('/');
  const name = path.at(-1);
  if (!folder || !name || withoutQuery(url).startsWith(`${folder}/`)) return url;
  return `${folder}/${path.at(-2) === 'models' ? 'models/' : ''}${name}`;
}

/** For short messages. */
export const shortHost = (url: string): string => url.replace(/^https?:\/\//i, '').replace(/\/.*$/s, '');
