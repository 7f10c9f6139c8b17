/** Finds the dark stretches in each row of a QR code, and leaves a window for an emblem in the middle. */
import { type QrLevel, qrMatrix } from './matrix.ts';

/** The side of the emblem's window, as a part of the code's side. */
export const QR_LOGO_FRAC = 0.22;
/** QR readers look for patterns in three corners of a code. With its light border, each is this many modules wide. */
const FINDER = 8;

/** The window for an emblem: a centred square of `w` modules. `x` and `y` are its top left module. */
export interface QrHole {
  readonly x: number;
  readonly y: number;
  readonly w: number;
}

/** A dark stretch of a row: its first module and its length. */
export type QrRun = readonly [x: number, length: number];

export interface QrRuns {
  readonly size: number;
  readonly hole: QrHole | null;
  readonly runs: readonly (readonly QrRun[])[];
}

export interface QrRunsOptions {
  /** Leaves a window for an emblem, and raises the error correction so that the code can still be read. */
  logo?: boolean;
  logoFrac?: number;
}

export function qrLogoBox(size: number, logoFrac: number): QrHole {
  const wanted = Math.min(Math.round(size * logoFrac), size - 2 * FINDER);
  // The sides of window and code must both be odd or both be even. Only then can the window stand in the middle.
  const w = Math.max(1, wanted % 2 === size % 2 ? wanted : wanted - 1);
  const x = (size - w) / 2;
  return { x, y: x, w };
}

export const inHole = (hole: QrHole | null, x: number, y: number): boolean =>
  hole !== null && x >= hole.x && x < hole.x + hole.w && y >= hole.y && y < hole.y + hole.w;

function darkRuns(row: string, y: number, hole: QrHole | null): QrRun[] {
  const isDrawn = (x: number) => row[x] === '1' && !inHole(hole, x, y);
  const runs: QrRun[] = [];
  for (let x = 0; x < row.length; x++) {
    if (!isDrawn(x)) continue;
    const start = x;
    while (isDrawn(x)) x++;
    runs.push([start, x - start]);
  }
  return runs;
}

export function qrRuns(text: string, ecl: QrLevel = 'M', { logo, logoFrac }: QrRunsOptions = {}): QrRuns {
  const { size, rows } = qrMatrix(text, logo ? 'H' : ecl);
  const hole = logo ? qrLogoBox(size, logoFrac || QR_LOGO_FRAC) : null;
  return { size, hole, runs: rows.map((row, y) => darkRuns(row, y, hole)) };
}
