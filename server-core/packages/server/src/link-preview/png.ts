/** Decodes PNG pictures of strangers, row by row: a small file may unpack to hundreds of megabytes. */
import { createInflate } from 'node:zlib';
import { createReducer, type Reduced } from './pixels.ts';

const GREY = 0;
const RGB = 2;
const PALETTE = 3;
const GREY_ALPHA = 4;
const RGBA = 6;
/**
 * Samples per pixel for each colour type. A palette pixel is a single index.
 */
const CHANNELS = new Map([
  [GREY, 1],
  [RGB, 3],
  [PALETTE, 1],
  [GREY_ALPHA, 2],
  [RGBA, 4],
]);
/** An interlaced PNG comes in seven passes. For each: its first column and row, and the steps between its pixels. */
const ADAM7 = [
  [0, 0, 8, 8],
  [4, 0, 8, 8],
  [0, 4, 4, 8],
  [2, 0, 4, 4],
  [0, 2, 2, 4],
  [1, 0, 2, 2],
  [0, 1, 1, 2],
] as const;
/**
 * Has the shape of ADAM7, so a picture that isn't interlaced runs through the same code as one
 * pass.
 */
const WHOLE = [[0, 0, 1, 1]] as const;
const PIECE = 256 * 1024;

interface Chunks {
  palette: Buffer;
  transparent: Buffer;
  packed: Buffer;
}

function readChunks(png: Buffer): Chunks {
  const found: Record<string, Buffer> = {};
  const packed: Buffer[] = [];
  // Skips the eight bytes of the PNG signature.
  let at = 8;
  while (at + 8 <= png.length) {
    const length = png.readUInt32BE(at);
    const type = png.toString('latin1', at + 4, at + 8);
    const data = png.subarray(at + 8, at + 8 + length);
    // All IDAT chunks together form one zlib stream, so they are collected in file order. Of other
    // types the last chunk wins.
    if (type === 'IDAT') packed.push(data);
    else found[type] = data;
    if (type === 'IEND') break;
    // Twelve is the length, the type and the checksum, four bytes each. A header chunk at 8 with
    // 13 bytes of data puts the next chunk at 33.
    at += 12 + length;
  }
  const none = Buffer.alloc(0);
  return { palette: found.PLTE ?? none, transparent: found.tRNS ?? none, packed: Buffer.concat(packed) };
}

/** Undoes the row's filter in place. `step` is the distance to the same byte of the pixel on the left. */
function unfilter(filter: number, row: Uint8Array, above: Uint8Array, step: number): void {
  const { length } = row;
  const at = (bytes: Uint8Array, i: number): number => bytes[i] as number;
  // Sums wrap at 256 because `row` is a Uint8Array: 200 + 100 is stored as 44. Going from left to
  // right matters, as the byte at `i - step` must already be restored.
  if (filter === 1) for (let i = step; i < length; i++) row[i] = at(row, i) + at(row, i - step);
  else if (filter === 2) for (let i = 0; i < length; i++) row[i] = at(row, i) + at(above, i);
  else if (filter === 3) {
    // The first pixel has nothing on its left, which counts as zero.
    for (let i = 0; i < step; i++) row[i] = at(row, i) + (at(above, i) >> 1);
    for (let i = step; i < length; i++) row[i] = at(row, i) + ((at(row, i - step) + at(above, i)) >> 1);
  } else if (filter === 4) {
    // With left and corner both zero, paeth would pick the byte above, so it is added directly.
    for (let i = 0; i < step; i++) row[i] = at(row, i) + at(above, i);
    for (let i = step; i < length; i++)
      row[i] = at(row, i) + paeth(at(row, i - step), at(above, i), at(above, i - step));
  } else if (filter !== 0) throw new Error('bad filter');
}

/**
 * Picks the neighbour nearest to left + up - corner. For 100, 50 and 60 that estimate is 90, the
 * distances are 10, 40 and 30, and left wins. The order on ties, left, up, corner, belongs to the
 * PNG format and must stay.
 */
function paeth(left: number, up: number, corner: number): number {
  const byLeft = Math.abs(up - corner);
  const byUp = Math.abs(left - corner);
  const byCorner = Math.abs(left + up - 2 * corner);
  if (byLeft <= byUp && byLeft <= byCorner) return left;
  return byUp <= byCorner ? up : corner;
}

interface Pass {
  x: number;
  y: number;
  stepX: number;
  stepY: number;
  columns: number;
  rows: number;
  /**
   * Without the filter byte that precedes each row in the stream.
   */
  rowBytes: number;
}

/** Puts rows together from pieces of any length, and hands on each when it is whole. */
function rowReader(
  passes: readonly Pass[],
  step: number,
  take: (row: Uint8Array, pass: Pass, r: number) => void,
) {
  const waiting = passes.values();
  let pass = waiting.next().value;
  let r = 0;
  // -1 means that the next row's filter byte hasn't arrived yet.
  let filter = -1;
  let filled = 0;
  let [row, above] = [new Uint8Array(pass?.rowBytes ?? 0), new Uint8Array(pass?.rowBytes ?? 0)];

  function endRow(whole: Pass): void {
    unfilter(filter, row, above, step);
    // `take` must use the row at once, since its buffer is filled again after the swap below. The
    // restored row becomes `above` for the next one.
    take(row, whole, r);
    [row, above] = [above, row];
    filter = -1;
    filled = 0;
    if (++r < whole.rows) return;
    pass = waiting.next().value;
    r = 0;
    // Each pass has its own row length and starts below a row of zeros. After the last pass `pass`
    // is undefined, which isDone reports.
    [row, above] = [new Uint8Array(pass?.rowBytes ?? 0), new Uint8Array(pass?.rowBytes ?? 0)];
  }

  return {
    isDone: () => pass === undefined,
    add(piece: Uint8Array): void {
      for (let at = 0; at < piece.length; ) {
        // Data beyond the last row is refused.
        if (!pass) throw new Error('too long');
        // A piece may end right behind this byte. Then nothing is copied now, and the row goes on
        // with the next piece.
        if (filter < 0) filter = piece[at++] as number;
        const length = Math.min(piece.length - at, pass.rowBytes - filled);
        row.set(piece.subarray(at, at + length), filled);
        filled += length;
        at += length;
        if (filled === pass.rowBytes) endRow(pass);
      }
    },
  };
}

/** Decodes a picture and makes it smaller, until no side is longer than `maxSide`. */
export async function decodePng(png: Buffer, maxSide: number): Promise<Reduced> {
  const width = png.readUInt32BE(16);
  const height = png.readUInt32BE(20);
  // Bytes 24, 25 and 28 of the header. The two skipped ones are the compression and filter
  // methods.
  const [depth = 0, colour = 0, , , interlace = 0] = png.subarray(24, 29);
  const channels = CHANNELS.get(colour);
  // Depths below 8 are accepted only with one sample per pixel, that is for grey and palette
  // pictures.
  if (!channels || ![1, 2, 4, 8, 16].includes(depth) || (depth < 8 && channels > 1)) {
    throw new Error('bad header');
  }
  const passes = (interlace ? ADAM7 : WHOLE)
    .map(([x, y, stepX, stepY]) => {
      // Small pictures leave some passes empty: at width 4, the pass that starts in column 4 has
      // none. Such passes have no bytes in the stream, not even filter bytes, so they must be
      // dropped.
      const columns = Math.ceil((width - x) / stepX);
      return { x, y, stepX, stepY, columns, rows: Math.ceil((height - y) / stepY) };
    })
    .filter(({ columns, rows }) => columns > 0 && rows > 0)
    .map((pass) => ({ ...pass, rowBytes: Math.ceil((pass.columns * channels * depth) / 8) }));

  const { palette, transparent, packed } = readChunks(png);
  const reducer = createReducer({ width, height }, maxSide);
  // One row of pixels, reused for every row. That works because addRow adds the values to its sums
  // right away.
  const rgba = new Uint8Array(width * 4);
  const paint = painter({ depth, colour, palette, transparent, data: rgba });
  // The filter distance is at least one byte: 6 for RGB with 16 bits, but 1 for grey with 4 bits,
  // where two pixels share a byte.
  const rows = rowReader(passes, Math.max(1, (channels * depth) >> 3), (row, pass, r) => {
    const { x, y, stepX, stepY, columns } = pass;
    for (let c = 0; c < columns; c++) paint(row, c, c * 4);
    reducer.addRow(rgba, columns, y + r * stepY, x, stepX);
  });
  const inflate = createInflate({ chunkSize: PIECE });
  inflate.end(packed);
  // Pieces are handled one by one, so the unpacked picture isn't held as a whole. Errors of the
  // inflate stream reject here.
  for await (const piece of inflate) rows.add(piece);
  // The stream can end properly and still have held too few rows.
  if (!rows.isDone()) throw new Error('cut off');
  return reducer.result();
}

interface PainterNeeds {
  depth: number;
  colour: number;
  palette: Buffer;
  transparent: Buffer;
  data: Uint8Array;
}

/**
 * `column` counts within the row of the pass, not in the picture. `out` is a byte offset.
 */
type Painter = (row: Uint8Array, column: number, out: number) => void;

/** Writes the pixel at `column` of a row as RGBA at `out`. */
function painter({ depth, colour, palette, transparent, data }: PainterNeeds): Painter {
  const bytes = depth >> 3;
  const mask = 2 ** depth - 1;
  // `i` counts samples, not pixels.
  const sample = (row: Uint8Array, i: number): number => {
    if (depth === 8) return row[i] ?? 0;
    if (depth === 16) return ((row[2 * i] ?? 0) << 8) | (row[2 * i + 1] ?? 0);
    // Small samples are packed from the high bits down. With depth 2, sample 5 starts at bit 10,
    // so byte 1 is shifted right by 4.
    const bit = i * depth;
    return ((row[bit >> 3] ?? 0) >> (8 - depth - (bit & 7))) & mask;
  };
  const set = (out: number, red: number, green: number, blue: number, alpha: number) => {
    data[out] = red;
    data[out + 1] = green;
    data[out + 2] = blue;
    data[out + 3] = alpha;
  };

  if (colour === PALETTE) {
    return (row, column, out) => {
      const index = sample(row, column);
      const at = index * 3;
      // The transparency chunk holds one alpha per palette entry and may be shorter than the
      // palette; the remaining entries are opaque. An index beyond the palette gives black.
      set(out, palette[at] ?? 0, palette[at + 1] ?? 0, palette[at + 2] ?? 0, transparent[index] ?? 255);
    };
  }

  // Keeps the high byte of 16 bits, and stretches small depths to the full range: with depth 2,
  // the value 2 becomes 2 × 255 / 3 = 170.
  const toByte = (value: number) => (bytes === 2 ? value >> 8 : bytes === 1 ? value : (value * 255) / mask);
  const hasColour = colour === RGB || colour === RGBA;
  const hasAlpha = colour === GREY_ALPHA || colour === RGBA;
  const colours = hasColour ? 3 : 1;
  const channels = colours + (hasAlpha ? 1 : 0);
  // One colour may stand for "transparent" in pictures without an alpha channel.
  const clear = !hasAlpha && transparent.length >= 2 * colours ? transparent : undefined;
  // -1 equals no sample, so without a clear colour no pixel matches.
  const clearAt = (i: number) => clear?.readUInt16BE(2 * i) ?? -1;
  const [clearRed, clearGreen, clearBlue] = hasColour
    ? [clearAt(0), clearAt(1), clearAt(2)]
    : [clearAt(0), clearAt(0), clearAt(0)];

  return (row, column, out) => {
    const first = column * channels;
    const red = sample(row, first);
    const green = hasColour ? sample(row, first + 1) : red;
    const blue = hasColour ? sample(row, first + 2) : red;
    // Compares samples at their full depth, before toByte. With 16 bits, 0x1234 and 0x1235 both
    // end up as 0x12, yet only one of them may be the clear colour.
    const isClear = red === clearRed && green === clearGreen && blue === clearBlue;
    const alpha = hasAlpha ? toByte(sample(row, first + colours)) : isClear ? 0 : 255;
    set(out, toByte(red), toByte(green), toByte(blue), alpha);
  };
}
