/** Versions are numbers joined by dots, compared from the left: 2.1.10 is newer than 2.1.9, and 2.1 equals 2.1.0. */
const WHOLE_NUMBER = /^\d+$/;

const partsOf = (version: unknown): number[] =>
  String(version ?? '')
    .split('.')
    .map((part) => (WHOLE_NUMBER.test(part.trim()) ? Number(part) : 0));

/** 1 when a is newer, -1 when b is newer. */
export function cmpVersion(a: unknown, b: unknown): -1 | 0 | 1 {
  const [left, right] = [partsOf(a), partsOf(b)];
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0);
    if (difference !== 0) return difference > 0 ? 1 : -1;
  }
  return 0;
}

export const isNewer = (candidate: unknown, current: unknown): boolean =>
  cmpVersion(candidate, current) === 1;
