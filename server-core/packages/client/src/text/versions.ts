/** Compares version texts by their numbers: 2.1.10 is newer than 2.1.9. A word in a version counts as 0. */
const numbersOf = (version: unknown): number[] =>
  String(version ?? '')
    .replace(/^v/i, '')
    .split(/[.-]/)
    .map((piece) => Number.parseInt(piece, 10) || 0);

/** 1 when a is newer, -1 when it is older. */
export function cmpVer(a: unknown, b: unknown): -1 | 0 | 1 {
  const [left, right] = [numbersOf(a), numbersOf(b)];
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0);
    if (difference !== 0) return difference > 0 ? 1 : -1;
  }
  return 0;
}
