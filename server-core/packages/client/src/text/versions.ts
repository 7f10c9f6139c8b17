/** Compares the versions that programs tell of themselves, such as v2.1.10-3: a word in them counts as 0. */
import { cmpVersion } from '@tarvesk/basics';

const plain = (version: unknown): string =>
  String(version ?? '')
    .replace(/^v/i, '')
    .split(/[.-]/)
    .map((piece) => Number.parseInt(piece, 10) || 0)
    .join('.');

/** Compares two versions: 1 when `a` is newer, -1 when it is older. */
export const cmpVer = (a: unknown, b: unknown): -1 | 0 | 1 => cmpVersion(plain(a), plain(b));
