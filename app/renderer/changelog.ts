/** Finds the page that says what is new. Operators in Russia get a mirror of their own, since some reach only that. */
import { RU_TIMEZONES } from '@tarvesk/client/update-hosts';
import { BUILD_SETTINGS } from '@tarvesk/network/releases';

export function changelogUrl(): string {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const russian = RU_TIMEZONES.has(timeZone) || /^ru(-ru)?$/i.test(navigator.language);
  const { changelog, changelogRu } = BUILD_SETTINGS.pages;
  return russian ? changelogRu : changelog;
}
