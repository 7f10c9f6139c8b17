/** The thread that decodes one stranger's picture and writes it anew as a small JPEG. */
import { parentPort, workerData } from 'node:worker_threads';
import jpeg from 'jpeg-js';
import type { ImageKind } from './image-header.ts';
import { flatten, type Reduced, reduce } from './pixels.ts';
import { decodePng } from './png.ts';

const JPEG_Q = 80;

export interface ThumbJob {
  bytes: Uint8Array;
  kind: ImageKind;
  maxSide: number;
}

export interface Thumb {
  mime: 'image/jpeg';
  /** The thumbnail in base64. */
  data: string;
  /** The size of the picture itself. */
  w: number;
  h: number;
  /** The size of the thumbnail. */
  tw: number;
  th: number;
}

function decode({ bytes, kind, maxSide }: ThumbJob): Reduced | Promise<Reduced> {
  if (kind === 'png') return decodePng(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length), maxSide);
  const picture = jpeg.decode(bytes, { useTArray: true, maxResolutionInMP: 40, maxMemoryUsageInMB: 320 });
  return reduce(picture, maxSide);
}

async function thumbOf(job: ThumbJob): Promise<Thumb | undefined> {
  const { width: w, height: h, small } = await decode(job);
  if (!w || !h) return undefined;
  flatten(small);
  const { width: tw, height: th } = small;
  const data = jpeg.encode(small, JPEG_Q).data.toString('base64');
  return { mime: 'image/jpeg', data, w, h, tw, th };
}

parentPort?.postMessage(await thumbOf(workerData));
