/** The administrator's settings for moving files to the distributed drive. They are read anew at every use. */

export const COLD_DAYS: readonly number[] = [0, 1, 3, 5, 7, 14, 30];
export const GROUP_HOURS: readonly number[] = [1, 3, 6, 12, 24];
export const CACHE_HOURS: readonly number[] = [1, 3, 6, 12, 24, 48];

const MIN_BYTES = 256 * 1024;
const DRIVE_ID = /^[0-9a-f]{64}$/i;

export interface OwnDisk {
  id: string;
  label: string;
  addedAt: number;
}

/** The settings as the administrator saved them. */
export interface TierSettings {
  days: number;
  minKb: number;
  groupHours?: number;
  cacheHours?: number;
  drives: OwnDisk[];
  allMedia?: boolean;
}

export interface TierChoices {
  /** After how many days a file moves that nobody reads; 0 for never. */
  days: number;
  /** The smallest unread file that moves. */
  minBytes: number;
  /** How many hours after its upload a file moves. */
  groupHours: number;
  /** How many hours a file that was brought back stays after it was last read. */
  cacheHours: number;
  /** False means that only files of rooms move after their upload. */
  allMedia: boolean;
  /** The administrator's own drives, which get the first copy of every chunk. */
  drives: OwnDisk[];
}

const oneOf = (choices: readonly number[], value: unknown, otherwise: number): number =>
  choices.includes(Number(value)) ? Number(value) : otherwise;

export function readChoices(settings: Partial<TierSettings> | undefined): TierChoices {
  const { days, minKb, drives, groupHours, cacheHours, allMedia } = settings ?? {};
  return {
    days: oneOf(COLD_DAYS, days, 0),
    minBytes: Number(minKb) > 0 ? Number(minKb) * 1024 : MIN_BYTES,
    groupHours: oneOf(GROUP_HOURS, groupHours, 1),
    cacheHours: oneOf(CACHE_HOURS, cacheHours, 6),
    allMedia: allMedia !== false,
    drives: (Array.isArray(drives) ? drives : [])
      .filter(({ id }) => DRIVE_ID.test(String(id)))
      .map(({ id, label, addedAt }) => ({
        id: id.toLowerCase(),
        label: String(label ?? '').slice(0, 60),
        addedAt: Number(addedAt) || 0,
      })),
  };
}
