/** Makes thumbnails of strangers' pictures in threads, so that messages don't wait for them. */
import { Worker } from 'node:worker_threads';
import { createTurns, within } from '@tarvesk/basics';
import { type ImageKind, imageDims, sniffImage } from './image-header.ts';
import type { Thumb, ThumbJob } from './thumb-worker.ts';

const THUMB = 320;
const MAX_PIXELS = 40_000_000;
/** The longest side of a picture. Decoders hold whole rows, and one endless row would take a gigabyte. */
const MAX_SIDE = 65_535;
/** The longest time for one picture. No photo takes so long, but a file that was made to keep the server busy. */
const DECODE_MS = 10_000;
/** Pictures that wait for their thumbnail, of up to 8 MiB each. Beyond this many, cards go out without a picture. */
const MAX_WAITING = 16;

/** The user whose card needs a thumbnail, and the time at which the card goes out without it. */
export interface ThumbRequest {
  readonly userId: string;
  readonly deadline: number;
}

export type { Thumb };
/**
 * The thumbnail, or why there is none. `unsupported`: this server can't decode the format. `late`: the time was up.
 * Undefined: the picture is broken or too large.
 */
export type ThumbResult = Thumb | { unsupported: ImageKind } | { late: ImageKind } | undefined;
export type SafeThumb = (bytes: Buffer) => Promise<ThumbResult>;

/** Each picture has a thread of its own: its memory is given back at once, and a decoder that hangs can be ended. */
function decodeAside(job: ThumbJob, limitMs: number): Promise<Thumb | undefined> {
  const { promise, resolve } = Promise.withResolvers<Thumb | undefined>();
  const worker = new Worker(new URL('thumb-worker.ts', import.meta.url), { workerData: job });
  worker.unref();
  const timer = setTimeout(() => void worker.terminate(), limitMs).unref();
  worker.once('message', resolve);
  // A picture that cannot be decoded ends its thread with an error.
  worker.once('error', () => resolve(undefined));
  worker.once('exit', () => {
    clearTimeout(timer);
    resolve(undefined);
  });
  return promise;
}

interface ThumbNeeds {
  readonly codecsOk: boolean;
  readonly now: () => number;
  readonly maxSide?: number;
  readonly decodeMs?: number;
}

/** Makes one picture at a time, since decoding takes much memory. Users take turns. */
export function createThumbs({ codecsOk, now, maxSide = THUMB, decodeMs = DECODE_MS }: ThumbNeeds) {
  const inTurn = createTurns({ places: 1, maxWaiting: MAX_WAITING });

  async function make(job: ThumbJob, { userId, deadline }: ThumbRequest): Promise<ThumbResult> {
    const late = { late: job.kind };
    const made = inTurn([userId], async () => (now() < deadline ? decodeAside(job, decodeMs) : late)).catch(
      () => late,
    );
    // The thumbnail is wrapped in an object, since undefined alone means that the time is up.
    const inTime = await within(
      Math.max(0, deadline - now()),
      made.then((thumb) => ({ thumb })),
    );
    return inTime ? inTime.thumb : late;
  }

  return async (bytes: Buffer, request: ThumbRequest): Promise<ThumbResult> => {
    const kind = sniffImage(bytes);
    if (!kind) return undefined;
    if (kind === 'gif' || kind === 'webp' || !codecsOk) return { unsupported: kind };
    const size = imageDims(bytes, kind);
    if (size && (size.width * size.height > MAX_PIXELS || Math.max(size.width, size.height) > MAX_SIDE))
      return undefined;
    return make({ bytes, kind, maxSide }, request);
  };
}
