/** The names by which administrators and users say how long something is kept. */
const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const LONGEST_CUSTOM = 3650 * DAY;

/** Seconds by name. Infinite means that nothing is deleted by age. */
export const RETENTIONS: Readonly<Record<string, number>> = {
  forever: Number.POSITIVE_INFINITY,
  '1y': 365 * DAY,
  '6mo': 182 * DAY,
  '3mo': 91 * DAY,
  '1mo': 30 * DAY,
  '2w': 14 * DAY,
  '1w': 7 * DAY,
  '3d': 3 * DAY,
  '1d': DAY,
};

export const RETENTION_NAMES: readonly string[] = Object.keys(RETENTIONS);

const UNITS: Readonly<Record<string, number>> = { m: MINUTE, h: HOUR, d: DAY };

/** The seconds of a period such as "45d", "6h" or "15m". */
export function customRetentionSeconds(name: unknown): number | null {
  const [, count, unit = ''] = /^([1-9][0-9]{0,3})([mhd])$/.exec(String(name || '')) ?? [];
  const seconds = Number(count) * (UNITS[unit] ?? Number.NaN);
  return seconds <= LONGEST_CUSTOM ? seconds : null;
}

function knownSeconds(name: unknown): number | null {
  if (typeof name !== 'string') return null;
  return Object.hasOwn(RETENTIONS, name) ? (RETENTIONS[name] ?? null) : customRetentionSeconds(name);
}

export const isValidRetention = (name: unknown): name is string => knownSeconds(name) !== null;

/** Anything that is not a valid name keeps for ever: a typing error must not delete messages. */
export const retentionSeconds = (name: unknown): number => knownSeconds(name) ?? Number.POSITIVE_INFINITY;

/** The shorter of a requested period and the administrator's maximum, always one of the two names given. */
export function clampRetention(userName: unknown, adminName: unknown): string {
  const requested = isValidRetention(userName) ? userName : 'forever';
  const maximum = isValidRetention(adminName) ? adminName : 'forever';
  return retentionSeconds(requested) <= retentionSeconds(maximum) ? requested : maximum;
}
