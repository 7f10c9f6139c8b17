/** Decodes PNG pictures of strangers: what they unpack to is bounded by the size that they declare. */
import { inflateSync } from 'node:zlib';
import type { Pixels } from './pixels.ts';

const GREY = 0;
const RGB = 2;
const PALETTE = 3;
const GREY_ALPHA = 4;
const RGBA = 6;
const CHANNELS = new Map([
  [GREY, 1],
  [RGB, 3],
  [PALETTE, 1],
  [GREY_ALPHA, 2],
  [RGBA, 4],
]);
/** First column, first row, and the steps from there, for each pass of an interlaced picture. */
const ADAM7 = [
  [0, 0, 8, 8],
  [4, 0, 8, 8],
  [0, 4, 4, 8],
  [2, 0, 4, 4],
  [0, 2, 2, 4],
  [1, 0, 2, 2],
  [0, 1, 1, 2],
] as const;
const WHOLE = [[0, 0, 1, 1]] as const;

interface Chunks {
  palette: Buffer;
  transparent: Buffer;
  packed: Buffer;
}

function readChunks(png: Buffer): Chunks {
  const found: Record<string, Buffer> = {};
  const packed: Buffer[] = [];
  let at = 8;
  while (at + 8 <= png.length) {
    const length = png.readUInt32BE(at);
    const type = png.toString('latin1', at + 4, at + 8);
    const data = png.subarray(at + 8, at + 8 + length);
    if (type === 'IDAT') packed.push(data);
    else found[type] = data;
    if (type === 'IEND') break;
    at += 12 + length;
  }
  const none = Buffer.alloc(0);
  return { palette: found.PLTE ?? none, transparent: found.tRNS ?? none, packed: Buffer.concat(packed) };
}

/** Undoes the row's filter in place. `step` is the distance to the same byte of the pixel on the left. */
function unfilter(filter: number, row: Buffer, above: Buffer | undefined, step: number): void {
  if (filter === 0) return;
  if (filter > 4) throw new Error('bad filter');
  for (let i = 0; i < row.length; i++) {
    const left = i >= step ? (row[i - step] ?? 0) : 0;
    const up = above?.[i] ?? 0;
    const corner = i >= step ? (above?.[i - step] ?? 0) : 0;
    const guess = [0, left, up, (left + up) >> 1][filter] ?? paeth(left, up, corner);
    row[i] = (row[i] ?? 0) + guess;
  }
}

function paeth(left: number, up: number, corner: number): number {
  const byLeft = Math.abs(up - corner);
  const byUp = Math.abs(left - corner);
  const byCorner = Math.abs(left + up - 2 * corner);
  if (byLeft <= byUp && byLeft <= byCorner) return left;
  return byUp <= byCorner ? up : corner;
}

export function decodePng(png: Buffer): Pixels {
  const width = png.readUInt32BE(16);
  const height = png.readUInt32BE(20);
  const [depth = 0, colour = 0, , , interlace = 0] = png.subarray(24, 29);
  const channels = CHANNELS.get(colour);
  if (!channels || ![1, 2, 4, 8, 16].includes(depth) || (depth < 8 && channels > 1)) {
    throw new Error('bad header');
  }
  const passes = (interlace ? ADAM7 : WHOLE)
    .map(([x, y, stepX, stepY]) => {
      const columns = Math.ceil((width - x) / stepX);
      return { x, y, stepX, stepY, columns, rows: Math.ceil((height - y) / stepY) };
    })
    .filter(({ columns, rows }) => columns > 0 && rows > 0)
    .map((pass) => ({ ...pass, rowBytes: Math.ceil((pass.columns * channels * depth) / 8) }));

  const { palette, transparent, packed } = readChunks(png);
  const size = passes.reduce((sum, { rows, rowBytes }) => sum + rows * (rowBytes + 1), 0);
  const raw = inflateSync(packed, { maxOutputLength: size });
  if (raw.length < size) throw new Error('cut off');

  const data = new Uint8Array(width * height * 4);
  const paint = painter({ depth, colour, palette, transparent, data });
  const pixelBytes = Math.max(1, (channels * depth) >> 3);
  let at = 0;
  for (const { x, y, stepX, stepY, columns, rows, rowBytes } of passes) {
    let above: Buffer | undefined;
    for (let r = 0; r < rows; r++) {
      const row = raw.subarray(at + 1, at + 1 + rowBytes);
      unfilter(raw[at] ?? 0, row, above, pixelBytes);
      const start = (y + r * stepY) * width + x;
      for (let c = 0; c < columns; c++) paint(row, c, (start + c * stepX) * 4);
      above = row;
      at += 1 + rowBytes;
    }
  }
  return { width, height, data };
}

interface PainterNeeds {
  depth: number;
  colour: number;
  palette: Buffer;
  transparent: Buffer;
  data: Uint8Array;
}

type Painter = (row: Buffer, column: number, out: number) => void;

/** Writes the pixel at `column` of a row as RGBA at `out`. */
function painter({ depth, colour, palette, transparent, data }: PainterNeeds): Painter {
  const bytes = depth >> 3;
  const mask = 2 ** depth - 1;
  const sample = (row: Buffer, i: number): number => {
    if (depth === 8) return row[i] ?? 0;
    if (depth === 16) return ((row[2 * i] ?? 0) << 8) | (row[2 * i + 1] ?? 0);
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
      set(out, palette[at] ?? 0, palette[at + 1] ?? 0, palette[at + 2] ?? 0, transparent[index] ?? 255);
    };
  }

  const toByte = (value: number) => (bytes === 2 ? value >> 8 : bytes === 1 ? value : (value * 255) / mask);
  const hasColour = colour === RGB || colour === RGBA;
  const hasAlpha = colour === GREY_ALPHA || colour === RGBA;
  const colours = hasColour ? 3 : 1;
  const channels = colours + (hasAlpha ? 1 : 0);
  // One colour may stand for "transparent" in pictures without an alpha channel.
  const clear = !hasAlpha && transparent.length >= 2 * colours ? transparent : undefined;
  const clearAt = (i: number) => clear?.readUInt16BE(2 * i) ?? -1;
  const [clearRed, clearGreen, clearBlue] = hasColour
    ? [clearAt(0), clearAt(1), clearAt(2)]
    : [clearAt(0), clearAt(0), clearAt(0)];

  return (row, column, out) => {
    const first = column * channels;
    const red = sample(row, first);
    const green = hasColour ? sample(row, first + 1) : red;
    const blue = hasColour ? sample(row, first + 2) : red;
    const isClear = red === clearRed && green === clearGreen && blue === clearBlue;
    const alpha = hasAlpha ? toByte(sample(row, first + colours)) : isClear ? 0 : 255;
    set(out, toByte(red), toByte(green), toByte(blue), alpha);
  };
}
