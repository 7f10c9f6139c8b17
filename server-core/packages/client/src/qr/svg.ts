/** Draws a QR code as an SVG document. */
import type { QrLevel } from './matrix.ts';
import { type QrHole, qrRuns } from './runs.ts';

export interface QrSvgOptions {
  /** The light border around the code, in modules. */
  margin?: number;
  dark?: string;
  light?: string;
  ecl?: QrLevel;
  /** Width and height in pixels; 0: the page decides. */
  px?: number;
  /** The address of a picture for the middle of the code. */
  logo?: string;
  logoFrac?: number;
}

const escaped = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;');

function emblem({ x, y, w }: QrHole, margin: number, light: string, logo: string): string {
  const pad = 0.08 * w;
  const side = (w - 2 * pad).toFixed(2);
  const at = (start: number) => (start + margin + pad).toFixed(2);
  return (
    `<rect x="${x + margin}" y="${y + margin}" width="${w}" height="${w}" rx="${(0.22 * w).toFixed(2)}" fill="${light}"/>` +
    `<image href="${escaped(logo)}" x="${at(x)}" y="${at(y)}" width="${side}" height="${side}" preserveAspectRatio="xMidYMid meet"/>`
  );
}

export function qrSvg(text: string, options: QrSvgOptions = {}): string {
  const { margin = 4, dark = '#000000', light = '#ffffff', ecl, px = 0, logo, logoFrac } = options;
  const { size, hole, runs } = qrRuns(text, ecl, { logo: Boolean(logo), logoFrac });
  const n = size + 2 * margin;
  const path = runs.flatMap((row, y) =>
    row.map(([x, length]) => `M${x + margin} ${y + margin}h${length}v1h${-length}z`),
  );
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${n} ${n}"` +
    `${px ? ` width="${px}" height="${px}"` : ''} shape-rendering="crispEdges">` +
    `<rect width="${n}" height="${n}" fill="${light}"/>` +
    `<path d="${path.join('')}" fill="${dark}"/>` +
    `${hole && logo ? emblem(hole, margin, light, logo) : ''}</svg>`
  );
}
