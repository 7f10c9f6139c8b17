/** Guesses whether the user is in Russia, where some addresses can't be reached. The guess only orders attempts. */
import { BUILD_SETTINGS } from '@tarvesk/network/releases';

/** What the host knows of the user's place; the strongest sign first. */
export interface UpdateSignals {
  /** The country, from the SIM card, the mobile network or the system's locale. */
  readonly country?: string | null;
  /** The home server's domain, or the user id. */
  readonly homeDomain?: string | null;
  /** For example "Europe/Moscow". */
  readonly timeZone?: string | null;
  readonly locale?: string | readonly string[] | null;
}

export const RU_HOME_DOMAIN: string = new URL(BUILD_SETTINGS.mirrors.ru).hostname;

const zones = (area: string, cities: string): string[] => cities.split(' ').map((city) => `${area}/${city}`);

/** Russian time zones. A device that is set to one of them is in Russia now. */
export const RU_TIMEZONES: ReadonlySet<string> = new Set([
  ...zones('Europe', 'Kaliningrad Moscow Simferopol Kirov Volgograd Astrakhan Saratov Ulyanovsk Samara'),
  ...zones('Asia', 'Yekaterinburg Omsk Novosibirsk Barnaul Tomsk Novokuznetsk Krasnoyarsk Irkutsk Chita'),
  ...zones('Asia', 'Yakutsk Khandyga Vladivostok Ust-Nera Magadan Sakhalin Srednekolymsk Kamchatka Anadyr'),
]);

const RU_ENDINGS = [RU_HOME_DOMAIN, 'ru', 'su', 'рф', 'xn--p1ai'];
const RUSSIAN = /^ru(?![a-z0-9])/i;

function isRussianDomain(homeDomain: string): boolean {
  const domain = homeDomain.trim().toLowerCase().split(':').at(-1)?.replace(/\.$/, '') ?? '';
  return domain === RU_HOME_DOMAIN || RU_ENDINGS.some((ending) => domain.endsWith(`.${ending}`));
}

export function looksRussian({ country, homeDomain, timeZone, locale }: UpdateSignals = {}): boolean {
  const code = country?.trim().toUpperCase();
  if (code) return code === 'RU';
  if (isRussianDomain(homeDomain ?? '')) return true;
  const zone = timeZone?.trim() ?? '';
  if (RU_TIMEZONES.has(zone)) return true;
  // The language decides only where the time zone is unknown. People who speak Russian in other countries reach all
  // addresses.
  if (zone.includes('/')) return false;
  return [locale ?? []].flat().some((language) => RUSSIAN.test(language.trim()));
}
