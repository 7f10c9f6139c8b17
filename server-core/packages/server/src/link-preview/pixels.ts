export interface Size {
  width: number;
  height: number;
}

/** Pictures as RGBA pixels, rows from top to bottom. */
export interface Pixels extends Size {
  data: Uint8Array;
}

/** A picture's own size, and the smaller picture. */
export interface Reduced {
  width: number;
  height: number;
  small: Pixels;
}

/**
 * Makes a picture smaller: each new pixel is the plain mean of the area that it stands for. Only sums are kept, so the
 * source never stands in memory as a whole, and its rows may come in any order.
 */
export function createReducer(source: Pick<Pixels, 'width' | 'height'>, maxSide: number) {
  /** How many pixels of the source one new pixel is wide and high. */
  const k = Math.max(1, Math.max(source.width, source.height) / maxSide);
  const reduced = (side: number): number => Math.max(1, Math.round(side / k));
  const [width, height] = [reduced(source.width), reduced(source.height)];
  const columns = areas(width, source.width, k);
  const rows = areas(height, source.height, k);
  const sums = new Float64Array(width * height * 4);

  return {
    /** Adds the first `count` pixels of `rgba`. They stand in row `y`, from column `x` on, `step` columns apart. */
    addRow(rgba: Uint8Array, count: number, y: number, x = 0, step = 1) {
      const row = rows.of[y] ?? -1;
      if (row < 0) return;
      const start = row * width;
      for (let at = 0, column = x; at < count * 4; at += 4, column += step) {
        const cell = columns.of[column] as number;
        if (cell < 0) continue;
        const out = (start + cell) * 4;
        sums[out] = (sums[out] as number) + (rgba[at] as number);
        sums[out + 1] = (sums[out + 1] as number) + (rgba[at + 1] as number);
        sums[out + 2] = (sums[out + 2] as number) + (rgba[at + 2] as number);
        sums[out + 3] = (sums[out + 3] as number) + (rgba[at + 3] as number);
      }
    },

    /** The smaller picture, once every row has been added. */
    result(): Reduced {
      const data = new Uint8Array(sums.length);
      for (let at = 0; at < sums.length; at++) {
        const cell = at >> 2;
        const count = (columns.sizes[cell % width] ?? 1) * (rows.sizes[Math.floor(cell / width)] ?? 1);
        data[at] = Math.floor((sums[at] ?? 0) / count);
      }
      return { width: source.width, height: source.height, small: { width, height, data } };
    },
  };
}

/** `of`: the new column (or row) to which each old one belongs, or -1. `sizes`: how many old ones each new one has. */
function areas(count: number, limit: number, k: number): { of: Int32Array; sizes: number[] } {
  const of = new Int32Array(limit).fill(-1);
  const sizes = Array.from({ length: count }, (_, i) => {
    const start = Math.floor(i * k);
    const end = Math.min(limit, Math.max(start + 1, Math.floor((i + 1) * k)));
    of.fill(i, start, end);
    return end - start;
  });
  return { of, sizes };
}

export function reduce({ width, height, data }: Pixels, maxSide: number): Reduced {
  const reducer = createReducer({ width, height }, maxSide);
  for (let y = 0; y < height; y++) {
    reducer.addRow(data.subarray(y * width * 4, (y + 1) * width * 4), width, y);
  }
  return reducer.result();
}

/** Puts a picture on white, since a JPEG knows no transparency. */
export function flatten({ data }: Pixels): void {
  for (let at = 0; at < data.length; at += 4) {
    const alpha = data[at + 3] ?? 255;
    if (alpha === 255) continue;
    const share = alpha / 255;
    for (let c = at; c < at + 3; c++) data[c] = Math.floor((data[c] ?? 0) * share + 255 * (1 - share));
    data[at + 3] = 255;
  }
}
