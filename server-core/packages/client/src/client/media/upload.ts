/** Uploads a file sealed on this device: small ones in one request, large ones in parts, slowly during a call. */
import { bytesToHex, randomHex } from '@tarvesk/crypto/bytes';
import { CLIENT, type Fields, textOr, withQuery } from '@tarvesk/wire';
import { type Part, partSizeFor, runPump, splitParts } from '../../media-pump.ts';
import type { TrafficCat } from '../../traffic/meter.ts';
import { trafficCatOfMime } from '../../traffic/metered-fetch.ts';
import { sleep } from '../../util/timers.ts';
import { readReply } from '../net/body.ts';
import { refusal, statusOf } from '../net/request-error.ts';
import { fetchWithin } from '../net/timeouts.ts';
import type { Client } from '../types/client.ts';
import { type SealedFile, sealInSegments, sealWhole } from './sealed-file.ts';
import { mediaTagBody } from './tag.ts';
import type { ChunkedOptions, Media, MediaMembers } from './types.ts';

const KIB = 1024;
/** From this size on a file is sealed in segments and goes up in parts. */
export const V2_MIN = KIB * KIB;
/** The size of a piece while a call runs. */
export const SHAPE_PART = 64 * KIB;
/** While a call runs, smaller files go in one request all the same. */
const CALL_MIN = 96 * KIB;
const LEAST_PART = 256 * KIB;
const PREVIEW_LIMIT = 400 * KIB;
const TRIES = 3;
const RETRY_MS = 1000;

const MEDIA = `${CLIENT}media`;

/** One upload on its way. */
interface Upload {
  readonly uploadId: string;
  readonly file: SealedFile;
  readonly cat: TrafficCat;
  readonly options: ChunkedOptions;
  sent: number;
}

const cancelled = (): Error => Object.assign(new Error('Загрузка отменена'), { cancelled: true });

function stopIfCancelled({ options }: Upload): void {
  if (options.isCancelled?.()) throw cancelled();
}

/** The last percent is the homeserver's word that it has the whole file. */
function noteSent(upload: Upload, bytes: number): void {
  upload.sent += bytes;
  const percent = Math.round((upload.sent / upload.file.length) * 100);
  upload.options.onProgress?.(Math.min(99, percent));
}

/** Repeating a refused request changes nothing. */
const isRefused = (error: unknown): boolean => (statusOf(error) ?? 500) < 500;

function markRefused(error: unknown): unknown {
  return isRefused(error) ? Object.assign(error as Error, { fatal: true }) : error;
}

const cutSmall = (parts: readonly Part[]): Part[] =>
  parts.flatMap(({ off, len }) =>
    splitParts(len, SHAPE_PART).map((piece) => ({ ...piece, off: off + piece.off })),
  );

export function uploads(c: Client) {
  /** Whether the homeserver takes parts in any order; unknown before the first one. */
  let takesOffsets: boolean | undefined;

  async function postRaw(path: string, bytes: Uint8Array, cat: TrafficCat, timeoutMs: number) {
    const options = {
      method: 'POST',
      headers: { ...c.net.headers(), 'content-type': 'application/octet-stream' },
      body: bytes as Uint8Array<ArrayBuffer>,
    };
    const response = await fetchWithin(c.net.countedFetch(cat), c.baseUrl + path, options, timeoutMs);
    const reply = await readReply(response, path, c.net.timeoutMs());
    if (!response.ok) throw refusal(path, response.status, reply);
  }

  async function postPart(upload: Upload, part: Part, mode: 'at' | null = 'at', attempt = 0): Promise<void> {
    const { uploadId, file, cat } = upload;
    const path = withQuery(`${MEDIA}/chunk`, { uploadId, off: part.off, mode });
    // Several parts share a link that may have become slow: each attempt gets more time than the last.
    await postRaw(path, await file.partOf(part), cat, c.net.timeoutMs(part.len) * (attempt + 1));
  }

  /** A repeated part would be appended twice, so nothing is repeated here. */
  async function appendAll(upload: Upload, parts: readonly Part[]): Promise<void> {
    for (const part of parts) {
      stopIfCancelled(upload);
      await postPart(upload, part, null);
      noteSent(upload, part.len);
    }
  }

  /** False when this homeserver can only append. */
  async function postFirst(upload: Upload, part: Part): Promise<boolean> {
    try {
      await postPart(upload, part);
    } catch (error) {
      if (statusOf(error) !== 404) throw error;
      return false;
    }
    noteSent(upload, part.len);
    await c.media.pauseForCall(part.len, 0);
    return true;
  }

  const persist = (upload: Upload) => (part: Part, attempt: number) =>
    postPart(upload, part, 'at', attempt).catch((error) => {
      throw markRefused(error);
    });

  /** Small pieces, one at a time, as long as the call lasts. Returns what is left. */
  async function postDuringCall(upload: Upload, parts: readonly Part[]): Promise<readonly Part[]> {
    if (!c.media.isCallRunning()) return parts;
    const pieces = cutSmall(parts);
    while (pieces.length > 0 && c.media.isCallRunning()) {
      stopIfCancelled(upload);
      const piece = pieces.shift() as Part;
      const startedAt = performance.now();
      await runPump([piece], persist(upload));
      noteSent(upload, piece.len);
      await c.media.pauseForCall(piece.len, performance.now() - startedAt);
    }
    return pieces;
  }

  /** False when the upload has to start again by appending. */
  async function postAll(upload: Upload): Promise<boolean> {
    const total = upload.file.length;
    const size = c.media.isCallRunning() ? SHAPE_PART : Math.max(LEAST_PART, partSizeFor(total));
    const parts = splitParts(total, size);
    const [first, ...others] = parts;
    if (takesOffsets === false || !first) {
      await appendAll(upload, parts);
      return true;
    }
    takesOffsets = await postFirst(upload, first);
    if (!takesOffsets) return false;
    await runPump(await postDuringCall(upload, others), persist(upload), {
      isCancelled: upload.options.isCancelled,
      onDone: (_done, _total, part) => noteSent(upload, part.len),
    });
    return true;
  }

  /** The answer may be lost after the file was stored: asked again, the homeserver names the same file. */
  async function postUntilAnswered(
    path: string,
    body: object,
    cat?: TrafficCat,
    tries = TRIES,
  ): Promise<Fields> {
    try {
      return await c._post(path, body, true, cat);
    } catch (error) {
      if (isRefused(error) || tries === 1) throw error;
      await sleep(RETRY_MS);
      return postUntilAnswered(path, body, cat, tries - 1);
    }
  }

  /** What was not aborted would lie on the homeserver for days. The upload's own failure is what counts. */
  async function abort({ uploadId }: Pick<Upload, 'uploadId'>): Promise<void> {
    await c._post(`${MEDIA}/abort`, { uploadId }).catch(() => {});
  }

  return {
    async uploadBlob(bytes, mime, group = null) {
      const { ciphertext, keys } = sealWhole(bytes);
      const uploadId = randomHex(12);
      const body = {
        uploadId,
        ciphertext: bytesToHex(ciphertext),
        nonce: keys.nonce,
        mime,
        size: bytes.length,
        ...mediaTagBody(group),
      };
      try {
        const reply = await postUntilAnswered(`${MEDIA}/upload`, body, trafficCatOfMime(mime));
        return { mediaId: textOr(reply.mediaId, ''), ...keys };
      } catch (error) {
        if (!isRefused(error)) await abort({ uploadId });
        throw error;
      }
    },

    async uploadBlobChunked(bytes, mime, options = {}) {
      const inSegments = (options.enc ?? (bytes.length >= V2_MIN ? 2 : 1)) === 2;
      const file = inSegments ? sealInSegments(bytes) : sealWhole(bytes);
      const cat = trafficCatOfMime(mime);
      const upload: Upload = { uploadId: randomHex(12), file, cat, options, sent: 0 };
      try {
        if (await postAll(upload)) {
          const reply = await postUntilAnswered(`${MEDIA}/finish`, {
            uploadId: upload.uploadId,
            nonce: file.keys.nonce,
            mime,
            size: file.length,
            ...mediaTagBody(options.group),
          });
          options.onProgress?.(100);
          return { mediaId: textOr(reply.mediaId, ''), ...file.keys };
        }
      } catch (error) {
        await abort(upload);
        throw error;
      }
      await abort(upload);
      return c.uploadBlobChunked(bytes, mime, options);
    },
  } satisfies Partial<MediaMembers>;
}

/** The one place that decides how a file goes up. */
export const uploadChoice = (c: Client): Pick<Media, 'uploadFile' | 'uploadPreview'> => ({
  uploadFile(bytes, { mime = '', onProgress, isCancelled }, group) {
    const large = bytes.length >= V2_MIN;
    if (!large && !(c.media.isCallRunning() && bytes.length >= CALL_MIN))
      return c.uploadBlob(bytes, mime, group);
    return c.uploadBlobChunked(bytes, mime, { onProgress, isCancelled, group, enc: large ? null : 2 });
  },

  async uploadPreview({ thumbBytes, thumbW = 0, thumbH = 0 }, group) {
    if (!thumbBytes?.length || thumbBytes.length >= PREVIEW_LIMIT) return null;
    try {
      const blob = await c.uploadBlob(thumbBytes, 'image/jpeg', group);
      return { ...blob, size: thumbBytes.length, w: thumbW, h: thumbH };
    } catch {
      return null;
    }
  },
});
