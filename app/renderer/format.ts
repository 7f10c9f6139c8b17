/** Sizes as operators read them. */
const UNITS = ['KB', 'MB', 'GB', 'TB'];

export function fmtBytes(bytes: unknown): string {
  let size = Number(bytes) || 0;
  if (size < 1024) return `${size} B`;
  let unit = -1;
  do {
    size /= 1024;
    unit++;
  } while (size >= 1024 && unit < UNITS.length - 1);
  return `${size.toFixed(size < 10 ? 1 : 0)} ${UNITS[unit]}`;
}
