/** Pictures as RGBA pixels, rows from top to bottom. */
export interface Pixels {
  width: number;
  height: number;
  data: Uint8Array;
}

/** A box filter: each pixel of the result is the plain mean of the area that it stands for. */
export function downscale(source: Pixels, maxSide: number): Pixels {
  const longest = Math.max(source.width, source.height);
  if (longest <= maxSide) return source;
  const k = longest / maxSide;
  const width = Math.max(1, Math.round(source.width / k));
  const height = Math.max(1, Math.round(source.height / k));
  const columns = areas(width, source.width, k);
  const rows = areas(height, source.height, k);
  const data = new Uint8Array(width * height * 4);
  let out = 0;
  for (const [top, bottom] of rows) {
    for (const [left, right] of columns) {
      let [red, green, blue, alpha] = [0, 0, 0, 0];
      for (let y = top; y < bottom; y++) {
        const end = (y * source.width + right) * 4;
        for (let at = (y * source.width + left) * 4; at < end; at += 4) {
          red += source.data[at] ?? 0;
          green += source.data[at + 1] ?? 0;
          blue += source.data[at + 2] ?? 0;
          alpha += source.data[at + 3] ?? 0;
        }
      }
      const count = (right - left) * (bottom - top);
      for (const sum of [red, green, blue, alpha]) data[out++] = Math.floor(sum / count);
    }
  }
  return { width, height, data };
}

/** For each column or row of the result the first of the source and the one after the last. */
const areas = (count: number, limit: number, k: number): [number, number][] =>
  Array.from({ length: count }, (_, i) => {
    const start = Math.floor(i * k);
    return [start, Math.min(limit, Math.max(start + 1, Math.floor((i + 1) * k)))];
  });

/** Puts the picture on white: a JPEG knows no transparency. */
export function flatten({ data }: Pixels): void {
  for (let at = 0; at < data.length; at += 4) {
    const alpha = data[at + 3] ?? 255;
    if (alpha === 255) continue;
    const share = alpha / 255;
    for (let c = at; c < at + 3; c++) data[c] = Math.floor((data[c] ?? 0) * share + 255 * (1 - share));
    data[at + 3] = 255;
  }
}
