/** Addresses of updates and of the wallet service, in the order that suits the user's country. */
import { BUILD_SETTINGS } from '@tarvesk/network/releases';
import { BANK_BASE } from '../client/build.ts';
import type { BankBases, UpdateBases } from '../entry-points/document.ts';
import { looksRussian, type UpdateSignals } from './region.ts';

const { download, ru, world } = BUILD_SETTINGS.mirrors;

/** These addresses have to be read at each use: a signed document may change them while the program runs. */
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

/** The known addresses of the wallet service, in the order in which they are tried. */
export function bankBases(signals?: UpdateSignals): string[] {
  const { direct, ru } = BANK_BASES;
  return (looksRussian(signals) ? [ru, direct] : [direct, ru]).filter(Boolean);
}

/** All addresses where a manifest may be found. `extra` are older ones that the host has. */
export function manifestUrls(file: string, signals?: UpdateSignals, extra: readonly string[] = []): string[] {
  const name = file.replace(/^\//, '');
  // Some manifests were published one folder higher by mistake.
  const usual = updateBases(signals).flatMap((base) => [`${base}/api/${name}`, `${base}/${name}`]);
  return [...new Set([...usual, ...extra.filter(Boolean)])];
}

const withoutQuery = (url: string): string => url.replace(/\?.*$/s, '');

/** The update folder to which a manifest's address belongs. */
export const baseOfFeed = (feed: string): string =>
  withoutQuery(feed)
    .replace(/\/+$/, '')
    .replace(/(\/api)?\/[^/]*$/, '');

/** Gives the address of a file on another mirror than the one that its signed manifest names. */
export function rehost(url: string, base: string): string {
  const folder = base.replace(/\/+$/, '');
  const path = withoutQuery(url).split('/');
  const name = path.at(-1);
  if (!folder || !name || withoutQuery(url).startsWith(`${folder}/`)) return url;
  return `${folder}/${path.at(-2) === 'models' ? 'models/' : ''}${name}`;
}

/** The host name of an address, for short messages. */
export const shortHost = (url: string): string => url.replace(/^https?:\/\//i, '').replace(/\/.*$/s, '');
