/** Reads the kind and the size of a picture from its first bytes. */
import type { Size } from './pixels.ts';

export type ImageKind = 'jpeg' | 'png' | 'gif' | 'webp';

const MARKS: readonly (readonly [ImageKind, number, string])[] = [
  ['jpeg', 0, '\xff\xd8\xff'],
  ['png', 0, '\x89PNG'],
  ['gif', 0, 'GIF'],
  ['webp', 8, 'WEBP'],
];
/** Whether a marker begins a JPEG frame. Three markers of the same range mean other things. */
const isFrameStart = (marker: number): boolean =>
  marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc;
/**
 * These markers have no length field behind them, so the walk steps over just their two bytes.
 */
const standsAlone = (marker: number): boolean =>
  marker === 0xd8 || marker === 0x01 || (marker >= 0xd0 && marker <= 0xd7);

const latin = (bytes: Buffer, at: number, length: number): string =>
  bytes.toString('latin1', at, at + length);

export function sniffImage(bytes: Buffer): ImageKind | undefined {
  // The furthest mark, WEBP, ends at byte 12. From here on no comparison runs past the end.
  if (bytes.length < 12) return undefined;
  const kind = MARKS.find(([, at, mark]) => latin(bytes, at, mark.length) === mark)?.[0];
  // RIFF is a container for other formats too, so a WebP needs both marks.
  return kind === 'webp' && latin(bytes, 0, 4) !== 'RIFF' ? undefined : kind;
}

/**
 * GIF and WebP give undefined, and so does a PNG cut off before its height ends at byte 24.
 */
export function imageDims(bytes: Buffer, kind: ImageKind): Size | undefined {
  if (kind === 'png' && bytes.length >= 24) {
    return { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
  }
  return kind === 'jpeg' ? jpegDims(bytes) : undefined;
}

function jpegDims(bytes: Buffer): Size | undefined {
  let at = 2;
  // A frame's width ends at `at + 8`, so this bound keeps the reads below inside the buffer. A
  // segment's length counts its own two bytes but not the marker's: length 16 moves `at` by 18.
  while (at < bytes.length - 9) {
    const marker = bytes[at] === 0xff ? (bytes[at + 1] ?? 0) : undefined;
    if (marker === undefined) at += 1;
    else if (standsAlone(marker)) at += 2;
    else if (isFrameStart(marker))
      return { width: bytes.readUInt16BE(at + 7), height: bytes.readUInt16BE(at + 5) };
    else at += 2 + bytes.readUInt16BE(at + 2);
  }
  return undefined;
}
