/** Compares version texts by their numbers: 2.1.10 is newer than 2.1.9. A word in a version counts as 0. */
const numbersOf = (version: string): number[] =>
  version.split(/[.-]/).map((piece) => Number.parseInt(piece, 10) || 0);

export function compareNumbers(a: string, b: string): -1 | 0 | 1 {
  const [left, right] = [numbersOf(a), numbersOf(b)];
  for (let i = 0; i < Math.max(left.length, right.length); i++) {
    const difference = (left[i] ?? 0) - (right[i] ?? 0);
    if (difference !== 0) return difference > 0 ? 1 : -1;
  }
  return 0;
}
