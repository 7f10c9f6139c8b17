/** Thumbnails of strangers' pictures, made beside the event loop. */
import { Worker } from 'node:worker_threads';
import { createTurns, within } from '@tarvesk/basics';
import { type ImageKind, imageDims, sniffImage } from './image-header.ts';
import type { Thumb, ThumbJob } from './thumb-worker.ts';

const THUMB = 320;
const MAX_PIXELS = 40_000_000;
/** Decoders hold whole rows: a picture of one endless row would take a gigabyte. */
const MAX_SIDE = 65_535;
/** A picture that takes longer is made to take long. */
const DECODE_MS = 10_000;
/** Each may hold 8 MiB; beyond this many, cards go out without a picture. */
const MAX_WAITING = 16;

/** For whom a picture is made, and until when: then the card goes out without it. */
export interface ThumbRequest {
  readonly userId: string;
  readonly deadline: number;
}

export type { Thumb };
/** `late` is a picture that could have been made with more time. Undefined for one that can't be read. */
export type ThumbResult = Thumb | { unsupported: ImageKind } | { late: ImageKind } | undefined;
export type SafeThumb = (bytes: Buffer) => Promise<ThumbResult>;

/** A thread for each picture: its memory is given back at once, and a decoder that hangs can be ended. */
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

/** One picture at a time, since decoding takes much memory. Users take turns, and each may have one that waits. */
export function createThumbs({ codecsOk, now, maxSide = THUMB, decodeMs = DECODE_MS }: ThumbNeeds) {
  const inTurn = createTurns({ places: 1, maxWaiting: MAX_WAITING });
  const begun = new Map<string, number>();

  async function make(job: ThumbJob, { userId, deadline }: ThumbRequest): Promise<ThumbResult> {
    const late = { late: job.kind };
    const own = begun.get(userId) ?? 0;
    if (own >= 2) return late;
    begun.set(userId, own + 1);
    const made = inTurn([userId], async () => (now() < deadline ? decodeAside(job, decodeMs) : late))
      .catch(() => late)
      .finally(() => {
        const left = (begun.get(userId) ?? 1) - 1;
        if (left > 0) begun.set(userId, left);
        else begun.delete(userId);
      });
    // A picture that can't be read gives undefined too, so the answer is wrapped.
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
