/** The address of the page that says what is new. Some operators reach only one of the mirrors. */
import { RU_TIMEZONES } from '@tarvesk/client/update-hosts';
import { BUILD_SETTINGS } from '@tarvesk/network/releases';

export function changelogUrl(): string {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  const russian = RU_TIMEZONES.has(timeZone) || /^ru(-ru)?$/i.test(navigator.language);
  const { changelog, changelogRu } = BUILD_SETTINGS.pages;
  return russian ? changelogRu : changelog;
}
