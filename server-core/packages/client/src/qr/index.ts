/** Draws texts as QR codes: an SVG document for pages, and rows of dark stretches for hosts that draw the code themselves. */
export { type QrLevel, type QrMatrix, qrMatrix, utf8Bytes } from './matrix.ts';
export {
  inHole,
  QR_LOGO_FRAC,
  type QrHole,
  type QrRun,
  type QrRuns,
  type QrRunsOptions,
  qrLogoBox,
  qrRuns,
} from './runs.ts';
export { type QrSvgOptions, qrSvg } from './svg.ts';
