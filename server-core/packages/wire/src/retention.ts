/** The names of periods after which messages are deleted. Homeserver and client must read each name alike. */
const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const LONGEST_CUSTOM = 3650 * DAY;

/** Each name with its seconds. Under "forever" no message is deleted for its age. */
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

const UNITS = { m: MINUTE, h: HOUR, d: DAY };

export type RetentionUnit = keyof typeof UNITS;

export interface CustomRetention {
  readonly n: number;
  readonly unit: RetentionUnit;
  readonly seconds: number;
}

/** Reads a period such as "45d", "6h" or "15m". */
export function customRetention(name: string): CustomRetention | null {
  const [, count, letter] = /^([1-9][0-9]{0,3})([mhd])$/.exec(name) ?? [];
  if (!letter) return null;
  const n = Number(count);
  const unit = letter as RetentionUnit;
  const seconds = n * UNITS[unit];
  return seconds <= LONGEST_CUSTOM ? { n, unit, seconds } : null;
}
