/** The thread that decodes one stranger's picture and writes it anew as a small JPEG. */
import { parentPort, workerData } from 'node:worker_threads';
import jpeg from 'jpeg-js';
import type { ImageKind } from './image-header.ts';
import { downscale, flatten, type Pixels } from './pixels.ts';
import { decodePng } from './png.ts';

const JPEG_Q = 80;

export interface ThumbJob {
  bytes: Uint8Array;
  kind: ImageKind;
  maxSide: number;
}

export interface Thumb {
  mime: 'image/jpeg';
  /** Base64. */
  data: string;
  /** The size of the picture itself. */
  w: number;
  h: number;
  /** The size of the thumbnail. */
  tw: number;
  th: number;
}

function decode({ bytes, kind }: ThumbJob): Pixels {
  if (kind === 'png') return decodePng(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length));
  return jpeg.decode(bytes, { useTArray: true, maxResolutionInMP: 40, maxMemoryUsageInMB: 320 });
}

function thumbOf(job: ThumbJob): Thumb | undefined {
  const picture = decode(job);
  if (!picture.width || !picture.height) return undefined;
  const small = downscale(picture, job.maxSide);
  flatten(small);
  const { width: tw, height: th } = small;
  const data = jpeg.encode(small, JPEG_Q).data.toString('base64');
  return { mime: 'image/jpeg', data, w: picture.width, h: picture.height, tw, th };
}

parentPort?.postMessage(thumbOf(workerData));
