/** A fetch function that counts what it sends and receives, and the category of an attachment. */
import { utf8 } from '@tarvesk/crypto/bytes';
import type { TrafficCat, TrafficMeter } from './meter.ts';

export type CountingFetch = (url: string, options?: RequestInit) => Promise<Response>;

/** Estimated sizes of the headers, which an app cannot see. */
const REQUEST_HEADERS = 320;
const RESPONSE_HEADERS = 200;

function bodySize(body: unknown): number {
  if (typeof body === 'string') return utf8(body).length;
  if (body instanceof ArrayBuffer || ArrayBuffer.isView(body)) return body.byteLength;
  if (typeof body !== 'object' || body === null || !('size' in body)) return 0;
  return typeof body.size === 'number' ? body.size : 0;
}

/** Counts the bytes of an answer as they are read. This is for answers without a Content-Length. */
function countBody(response: Response, add: (bytes: number) => void): Response {
  if (!response.body) return response;
  let bytes = 0;
  const counter = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(chunk, controller) {
      bytes += chunk.length;
      controller.enqueue(chunk);
    },
    flush: () => add(bytes),
  });
  return new Response(response.body.pipeThrough(counter), response);
}

export function meteredFetch(
  meter: TrafficMeter,
  cat: TrafficCat,
  fetchImpl: CountingFetch = (url, options) => fetch(url, options),
): CountingFetch {
  const received = (bytes: number) => meter.add(cat, bytes + RESPONSE_HEADERS, 0);
  return async (url, options) => {
    meter.add(cat, 0, bodySize(options?.body) + REQUEST_HEADERS);
    const response = await fetchImpl(url, options);
    const length = Number(response.headers.get('content-length'));
    if (!(length > 0)) return countBody(response, received);
    received(length);
    return response;
  };
}

interface MediaFlags {
  voice?: unknown;
  videoNote?: unknown;
}

export function trafficCatOfMime(mime: string | null | undefined, flags: MediaFlags = {}): TrafficCat {
  if (flags.voice) return 'audio';
  if (flags.videoNote) return 'video';
  const family = /^(image|video|audio)\//i.exec(mime ?? '')?.[1]?.toLowerCase();
  return family === 'image' || family === 'video' || family === 'audio' ? family : 'file';
}

export const trafficCatOfAtt = (att: { mime?: string } & MediaFlags): TrafficCat =>
  trafficCatOfMime(att.mime, att);
