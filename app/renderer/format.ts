/** Sizes as operators read them. */
const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

export function fmtBytes(bytes: number): string {
  let [size, unit] = [bytes, 0];
  for (; size >= 1024 && unit < UNITS.length - 1; unit++) size /= 1024;
  return `${size.toFixed(unit > 0 && size < 10 ? 1 : 0)} ${UNITS[unit]}`;
}
