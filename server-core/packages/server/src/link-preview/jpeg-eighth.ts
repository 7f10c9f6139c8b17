/**
 * Decodes large JPEG pictures at an eighth of their size. Each block of 8 × 8 pixels stores its mean in front, and a thumbnail
 * needs no more. Decoded in full, a phone's photo would take 600 MB.
 */
import type { Pixels, Size } from './pixels.ts';

interface Component {
  id: number;
  /** Blocks in each unit of the picture, across and down. */
  h: number;
  v: number;
  table: number;
  /** Columns and rows of blocks that the picture needs, and the columns that are stored for each row. */
  columns: number;
  rows: number;
  stride: number;
  means: Int32Array;
  last: number;
}

/** A table of Huffman codes. For any 16 bits it gives length and value of the code that they begin with. */
type Codes = Uint16Array;

interface Scan {
  components: { component: Component; dc: Codes | undefined; ac: Codes | undefined }[];
  /** The scan has only the means of blocks. Progressive pictures send those first, and then a bit more of each. */
  onlyMeans: boolean;
  refines: boolean;
  shift: number;
}

const unreadable = (): Error => new Error('bad JPEG');

/** Huffman codes of one length are consecutive numbers, and go on from those of the length before. */
function readCodes(counts: Uint8Array, values: Uint8Array): Codes {
  const codes = new Uint16Array(1 << 16);
  let code = 0;
  let next = 0;
  for (let length = 1; length <= 16; length++) {
    for (let n = counts[length - 1] ?? 0; n > 0; n--, code++) {
      const first = code << (16 - length);
      codes.fill((length << 8) | (values[next++] ?? 0), first, first + (1 << (16 - length)));
    }
    code <<= 1;
  }
  return codes;
}

class Bits {
  at: number;
  readonly #bytes: Uint8Array;
  #held = 0;
  #count = 0;

  constructor(bytes: Uint8Array, at: number) {
    this.#bytes = bytes;
    this.at = at;
  }

  /** Takes more bits from the picture's data. Where that ends, or at a marker, zeros follow. */
  #fill(): void {
    while (this.#count <= 16) {
      let byte = this.#bytes[this.at] ?? 0;
      if (byte !== 0xff) this.at++;
      else if (this.#bytes[this.at + 1] === 0) this.at += 2;
      else byte = 0;
      this.#held = (this.#held << 8) | byte;
      this.#count += 8;
    }
  }

  read(length: number): number {
    if (length === 0) return 0;
    this.#fill();
    this.#count -= length;
    return (this.#held >>> this.#count) & ((1 << length) - 1);
  }

  code(codes: Codes): number {
    this.#fill();
    const found = codes[(this.#held >>> (this.#count - 16)) & 0xffff] as number;
    if (found < 256) throw unreadable();
    this.#count -= found >> 8;
    return found & 0xff;
  }

  /** Reads a signed number: the lower half of those of each length are negative. */
  number(length: number): number {
    const value = this.read(length);
    return length > 0 && value < 1 << (length - 1) ? value - (1 << length) + 1 : value;
  }

  /** Goes on behind the next restart marker. */
  restart(): void {
    this.#count = 0;
    this.at = nextMarker(this.#bytes, this.at) + 2;
  }
}

function nextMarker(bytes: Uint8Array, from: number): number {
  for (let at = from; at < bytes.length - 1; at++) {
    const mark = bytes[at + 1] as number;
    if (bytes[at] === 0xff && mark !== 0 && mark !== 0xff) return at;
  }
  return bytes.length;
}

function readBlock(
  bits: Bits,
  at: number,
  { component, dc, ac }: Scan['components'][number],
  scan: Scan,
): void {
  const { means } = component;
  if (scan.refines) {
    means[at] = (means[at] as number) | (bits.read(1) << scan.shift);
    return;
  }
  if (!dc) throw unreadable();
  component.last += bits.number(bits.code(dc));
  means[at] = component.last << scan.shift;
  if (scan.onlyMeans) return;
  if (!ac) throw unreadable();
  for (let k = 1; k < 64; k++) {
    const code = bits.code(ac);
    const length = code & 15;
    if (length === 0 && code < 0xf0) return;
    k += code >> 4;
    bits.read(length);
  }
}

/** Reads one scan, and returns where the next marker stands. */
function readScan(bytes: Uint8Array, from: number, scan: Scan, frame: Frame, restartEvery: number): number {
  const bits = new Bits(bytes, from);
  const [only, ...others] = scan.components;
  if (!only) throw unreadable();
  const alone = others.length === 0;
  const across = alone ? only.component.columns : frame.across;
  const units = across * (alone ? only.component.rows : frame.down);
  for (const { component } of scan.components) component.last = 0;

  for (let unit = 0; unit < units; unit++) {
    if (restartEvery && unit > 0 && unit % restartEvery === 0) {
      bits.restart();
      for (const { component } of scan.components) component.last = 0;
    }
    const [x, y] = [unit % across, Math.floor(unit / across)];
    if (alone) readBlock(bits, y * only.component.stride + x, only, scan);
    else {
      for (const part of scan.components) {
        const { h, v, stride } = part.component;
        for (let block = 0; block < h * v; block++) {
          const row = y * v + Math.floor(block / h);
          readBlock(bits, row * stride + x * h + (block % h), part, scan);
        }
      }
    }
  }
  return nextMarker(bytes, bits.at);
}

interface Frame {
  width: number;
  height: number;
  /** Units of all components together, across and down. */
  across: number;
  down: number;
  components: Component[];
}

function readFrame(data: DataView, size: Size): Frame {
  const [height, width, count] = [data.getUint16(1), data.getUint16(3), data.getUint8(5)];
  if (width !== size.width || height !== size.height) throw unreadable();
  if (data.getUint8(0) !== 8 || !width || !height || (count !== 1 && count !== 3)) throw unreadable();
  const parts = Array.from({ length: count }, (_, i) => {
    const factors = data.getUint8(7 + 3 * i);
    const [h, v] = [factors >> 4, factors & 15];
    if (h < 1 || h > 4 || v < 1 || v > 4) throw unreadable();
    return { id: data.getUint8(6 + 3 * i), h, v, table: data.getUint8(8 + 3 * i) };
  });
  const [hMost, vMost] = [Math.max(...parts.map(({ h }) => h)), Math.max(...parts.map(({ v }) => v))];
  const [across, down] = [Math.ceil(width / (8 * hMost)), Math.ceil(height / (8 * vMost))];
  const components = parts.map((part) => ({
    ...part,
    columns: Math.ceil((width * part.h) / (8 * hMost)),
    rows: Math.ceil((height * part.v) / (8 * vMost)),
    stride: across * part.h,
    means: new Int32Array(across * part.h * down * part.v),
    last: 0,
  }));
  return { width, height, across, down, components };
}

/** `size` was read from the picture's beginning and allowed. A picture whose frame has another one is refused. */
export function decodeEighth(bytes: Uint8Array, size: Size): Pixels {
  const steps: number[] = [];
  const codes = new Map<number, Codes>();
  let frame: Frame | undefined;
  let restartEvery = 0;
  /** Whether colours are red, green and blue. Nearly all pictures store brightness and two differences. */
  let isPlainRgb = false;

  function readTables(data: Uint8Array): void {
    for (let at = 0; at + 17 <= data.length; ) {
      const counts = data.subarray(at + 1, at + 17);
      const end = at + 17 + counts.reduce((sum, count) => sum + count, 0);
      codes.set(data[at] ?? 0, readCodes(counts, data.subarray(at + 17, end)));
      at = end;
    }
  }

  /** Reads from each quantization table only the step of the mean. */
  function readSteps(data: DataView): void {
    for (let at = 0; at < data.byteLength; ) {
      const kind = data.getUint8(at);
      const isWide = kind >> 4 > 0;
      steps[kind & 15] = isWide ? data.getUint16(at + 1) : data.getUint8(at + 1);
      at += isWide ? 129 : 65;
    }
  }

  function scanOf(data: Uint8Array): Scan {
    const count = data[0] ?? 0;
    const components = Array.from({ length: count }, (_, i) => {
      const component = frame?.components.find(({ id }) => id === data[1 + 2 * i]);
      if (!component) throw unreadable();
      const tables = data[2 + 2 * i] ?? 0;
      return { component, dc: codes.get(tables >> 4), ac: codes.get(0x10 | (tables & 15)) };
    });
    const [last = 0, approximation = 0] = data.subarray(2 + 2 * count);
    return { components, onlyMeans: last === 0, refines: approximation >> 4 > 0, shift: approximation & 15 };
  }

  for (let at = nextMarker(bytes, 2); at < bytes.length - 4; ) {
    const mark = bytes[at + 1] as number;
    if (mark === 0xd9) break;
    const length = ((bytes[at + 2] as number) << 8) | (bytes[at + 3] as number);
    const data = bytes.subarray(at + 4, at + 2 + length);
    const view = new DataView(data.buffer, data.byteOffset, data.byteLength);
    at += 2 + length;
    if (mark === 0xc4) readTables(data);
    else if (mark === 0xdb) readSteps(view);
    else if (mark === 0xdd) restartEvery = view.getUint16(0);
    else if (mark === 0xee && data.length >= 12 && data[0] === 0x41) isPlainRgb = data[11] === 0;
    else if (mark >= 0xc0 && mark <= 0xc2 && !frame) frame = readFrame(view, size);
    else if (mark === 0xda && frame) {
      // Progressive pictures send the details after the means, and a thumbnail doesn't show them.
      const isDetail = (data[1 + 2 * (data[0] ?? 0)] ?? 0) > 0;
      at = isDetail ? at : readScan(bytes, at, scanOf(data), frame, restartEvery);
    }
    at = nextMarker(bytes, at);
  }
  if (!frame) throw unreadable();
  return pixelsOf(frame, steps, isPlainRgb);
}

function pixelsOf(
  { width, height, across, components }: Frame,
  steps: number[],
  isPlainRgb: boolean,
): Pixels {
  const [columns, rows] = [Math.ceil(width / 8), Math.ceil(height / 8)];
  // The array clamps what is written: a brightness beyond white is white.
  const data = new Uint8ClampedArray(columns * rows * 4);
  const unit = Math.max(...components.map(({ stride }) => stride / across));
  const tall = Math.max(...components.map(({ v }) => v));
  const planes = components.map(({ h, v, stride, means, table }) => {
    const step = (steps[table] ?? 1) / 8;
    return (x: number, y: number): number => {
      const at = Math.floor((y * v) / tall) * stride + Math.floor((x * h) / unit);
      return (means[at] as number) * step + 128;
    };
  });
  const [first, second, third] = planes;
  let out = 0;
  for (let y = 0; y < rows; y++) {
    for (let x = 0; x < columns; x++) {
      const bright = first?.(x, y) ?? 0;
      let [red, green, blue] = [bright, bright, bright];
      if (second && third) {
        const [b, r] = [second(x, y), third(x, y)];
        if (isPlainRgb) [green, blue] = [b, r];
        else {
          red += 1.402 * (r - 128);
          green -= 0.344136 * (b - 128) + 0.714136 * (r - 128);
          blue += 1.772 * (b - 128);
        }
      }
      data[out++] = red;
      data[out++] = green;
      data[out++] = blue;
      data[out++] = 255;
    }
  }
  return { width: columns, height: rows, data: new Uint8Array(data.buffer) };
}
