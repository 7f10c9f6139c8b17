/** How long something is kept, by the names that administrators and users choose. */
import { customRetention, RETENTIONS } from '@tarvesk/wire';

export const RETENTION_NAMES: readonly string[] = Object.keys(RETENTIONS);

function knownSeconds(name: unknown): number | null {
  if (typeof name !== 'string') return null;
  const named = Object.hasOwn(RETENTIONS, name) ? RETENTIONS[name] : customRetention(name)?.seconds;
  return named ?? null;
}

export const isValidRetention = (name: unknown): name is string => knownSeconds(name) !== null;

/** The seconds of a period, by its name. An unknown name means for ever, so that a typing error deletes no messages. */
export const retentionSeconds = (name: unknown): number => knownSeconds(name) ?? Number.POSITIVE_INFINITY;

/** The shorter of a requested period and the administrator's maximum, always one of the two names given. */
export function clampRetention(userName: unknown, adminName: unknown): string {
  const requested = isValidRetention(userName) ? userName : 'forever';
  const maximum = isValidRetention(adminName) ? adminName : 'forever';
  return retentionSeconds(requested) <= retentionSeconds(maximum) ? requested : maximum;
}
