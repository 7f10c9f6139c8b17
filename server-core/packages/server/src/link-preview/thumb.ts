/** Thumbnails of strangers' pictures, made beside the event loop. */
import { Worker } from 'node:worker_threads';
import { type ImageKind, imageDims, sniffImage } from './image-header.ts';
import type { Thumb, ThumbJob } from './thumb-worker.ts';

const THUMB = 320;
const MAX_PIXELS = 40_000_000;
/** A picture that takes longer is made to take long. */
const DECODE_MS = 10_000;
/** Each may hold 8 MiB; beyond this many, cards go out without a picture. */
const MAX_WAITING = 16;

export type { Thumb };
export type ThumbResult = Thumb | { unsupported: ImageKind } | undefined;
export type SafeThumb = (bytes: Buffer, maxSide?: number) => Promise<ThumbResult>;

/** A thread for each picture: its memory is given back at once, and a decoder that hangs can be ended. */
function decodeAside(job: ThumbJob): Promise<Thumb | undefined> {
  const { promise, resolve } = Promise.withResolvers<Thumb | undefined>();
  const worker = new Worker(new URL('thumb-worker.ts', import.meta.url), { workerData: job });
  worker.unref();
  const timer = setTimeout(() => void worker.terminate(), DECODE_MS).unref();
  worker.once('message', resolve);
  // A picture that cannot be decoded ends its thread with an error.
  worker.once('error', () => resolve(undefined));
  worker.once('exit', () => {
    clearTimeout(timer);
    resolve(undefined);
  });
  return promise;
}

/** One picture at a time: a large one takes hundreds of megabytes while it is decoded. */
export function createThumbs(codecsOk: boolean): SafeThumb {
  let last: Promise<unknown> = Promise.resolve();
  let waiting = 0;

  return async (bytes, maxSide = THUMB) => {
    const kind = sniffImage(bytes);
    if (!kind) return undefined;
    if (kind === 'gif' || kind === 'webp' || !codecsOk) return { unsupported: kind };
    const size = imageDims(bytes, kind);
    if ((size && size.width * size.height > MAX_PIXELS) || waiting >= MAX_WAITING) return undefined;
    waiting++;
    const thumb = last.then(() => decodeAside({ bytes, kind, maxSide }));
    // A thread that the system refuses must not end the row for all that follow.
    last = thumb.catch(() => {});
    return thumb.finally(() => waiting--);
  };
}
