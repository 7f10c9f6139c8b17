/** Fetches a file's ciphertext from the own homeserver and opens it on this device. */
import { AppError } from '@tarvesk/basics';
import {
  BLOB_SEG,
  BLOB_TAG,
  decryptBlob,
  decryptBlobV2Async,
  decryptSegments,
  decryptSegmentsInto,
  SEALED_SEG,
  segCount,
  v2CipherSize,
  v2Range,
} from '@tarvesk/crypto';
import { hexToBytes } from '@tarvesk/crypto/bytes';
import { fieldsOf, listOf, mayPassLater, textOr } from '@tarvesk/wire';
import { cancelledError, type Part, partSizeFor, runPump, splitParts } from '../../media-pump.ts';
import type { DriveFileManifest } from '../../toveldrive/backup.ts';
import type { TrafficCat } from '../../traffic/meter.ts';
import { trafficCatOfAtt } from '../../traffic/metered-fetch.ts';
import { OversizedBody, type Pulse, readBody, readJson } from '../net/body.ts';
import { codeOf, RequestError, refusal, statusOf } from '../net/request-error.ts';
import { fetchWithin } from '../net/timeouts.ts';
import type { Client } from '../types/client.ts';
import type { AttachmentRecord } from '../types/inner.ts';
import { readingPath } from './keeping.ts';
import { sizeOf } from './record.ts';
import type { MediaMembers, TransferOptions } from './types.ts';

const STREAMED_MAX = 4 * 1024 * 1024;
/** How long the own homeserver waits for another one that has the file. */
const ORIGIN_MS = 120_000;

/** A transfer goes on if the network is back within this time. A train leaves most tunnels sooner. */
export const AWAY_MS = 5 * 60_000;

/** Whether no homeserver answered: there was no network, or only a proxy whose homeserver is being restarted. */
export const isAway = (error: unknown): boolean => [undefined, 502, 504].includes(statusOf(error));

const WRONG_LENGTH = 'range: не тот размер';

function stopIfCancelled({ isCancelled }: TransferOptions): void {
  if (isCancelled?.()) throw cancelledError('Скачивание отменено');
}

/** The most bytes that are read for an attachment, by the size in its message. The sender may have stored a larger file. */
function cipherLimit(att: AttachmentRecord): number {
  const size = sizeOf(att);
  if (size === null) return Number.POSITIVE_INFINITY;
  return att.enc === 2 ? v2CipherSize(size) : size + BLOB_TAG;
}

/** Takes the length of each piece that arrives, and tells the host the percents. */
function progressOf(total: number, { onProgress }: TransferOptions): (length: number) => void {
  let received = 0;
  return (length) => {
    received += length;
    if (total > 0) onProgress?.(Math.min(99, Math.round((received / total) * 100)));
  };
}

const clip = (bytes: Uint8Array, start: number, end: number): Uint8Array =>
  bytes.subarray(Math.max(0, start), Math.max(0, Math.min(bytes.length, end)));

export function downloads(c: Client) {
  interface RawOptions {
    readonly range?: readonly [first: number, last: number];
    readonly cat?: TrafficCat | null;
    /** The size of a file that the homeserver may have to fetch from elsewhere before it answers. */
    readonly behind?: number;
  }

  function getRaw(att: AttachmentRecord, { range, cat, behind = 0 }: RawOptions = {}): Promise<Response> {
    const headers = { ...c.net.headers(), ...(range && { range: `bytes=${range.join('-')}` }) };
    const fx = c.net.countedFetch(cat ?? trafficCatOfAtt(att));
    const stallMs = Math.min(c.net.timeoutMs(behind), c.net.timeoutMs() + ORIGIN_MS);
    return fetchWithin(fx, c.mediaRawUrl(att), { headers }, stallMs);
  }

  /** Opens a file by the host's own decryption, which is faster. Null when the host has none, or when it fails. */
  async function openNatively(
    att: AttachmentRecord,
    key: Uint8Array,
    nonce: Uint8Array,
    ciphertext: Uint8Array,
  ): Promise<Uint8Array | null> {
    try {
      const bytes =
        att.enc === 2
          ? await c.blobDecryptV2?.(key, nonce, ciphertext, att.size)
          : await c.blobDecrypt?.(key, nonce, ciphertext);
      return bytes?.length ? bytes : null;
    } catch {
      return null;
    }
  }

  async function open(att: AttachmentRecord, ciphertext: Uint8Array): Promise<Uint8Array> {
    const key = hexToBytes(att.key);
    const nonce = hexToBytes(att.nonce);
    const native = await openNatively(att, key, nonce, ciphertext);
    if (native) return native;
    if (att.enc === 2) return decryptBlobV2Async(key, nonce, ciphertext, sizeOf(att));
    return decryptBlob(key, nonce, ciphertext);
  }

  /**
   * Fetches a file in parts over several connections, and gives each part to `keep` on arrival. When a connection breaks,
   * also for the length of a tunnel, a new one goes on where it ended. `first` is an answer that already brings the only
   * part.
   */
  async function fetchParts(
    att: AttachmentRecord,
    parts: readonly Part[],
    keep: (bytes: Uint8Array, part: Part) => unknown,
    options: TransferOptions,
    first?: Response,
  ): Promise<void> {
    const total = parts.reduce((sum, { len }) => sum + len, 0);
    const pulse: Pulse = { at: performance.now() };
    const begun = new Map<Part, Uint8Array[]>();
    const check = (): void => stopIfCancelled(options);
    const onBytes = progressOf(total, options);

    async function fetchPart(part: Part, attempt: number): Promise<void> {
      check();
      const pieces = begun.get(part) ?? [];
      begun.set(part, pieces);
      const had = pieces.reduce((sum, { length }) => sum + length, 0);
      const end = part.off + part.len;
      const isFirst = first !== undefined && attempt === 0;
      const response = isFirst ? first : await getRaw(att, { range: [part.off + had, end - 1] });
      const { status } = response;
      if (!isFirst && status !== 206) {
        response.body?.cancel().catch(() => {});
        throw Object.assign(refusal('range', status, {}), { fatal: !mayPassLater({ status }) });
      }
      const limit = part.len - had;
      const reading = { stallMs: c.net.timeoutMs(), pulse, limit, check, onBytes, pieces };
      const bytes = await readBody(response, reading);
      if (bytes.length !== part.len)
        throw Object.assign(new RequestError(WRONG_LENGTH, 'damaged'), { status });
      begun.delete(part);
      await keep(bytes, part);
    }

    await runPump(parts, fetchPart, {
      ...(c.media.isCallRunning() && { maxConc: 1 }),
      isWorthWaiting: (error) => isAway(error) && performance.now() - pulse.at < AWAY_MS,
    });
  }

  /** Fetches the whole ciphertext before it opens any of it. The host's own decryption and files without segments need that. */
  async function fetchThenOpen(
    att: AttachmentRecord,
    total: number,
    options: TransferOptions,
    first?: Response,
  ): Promise<Uint8Array> {
    const ciphertext = new Uint8Array(total);
    const parts = splitParts(total, first && total);
    await fetchParts(att, parts, (bytes, { off }) => ciphertext.set(bytes, off), options, first);
    return open(att, ciphertext);
  }

  /** Opens each part on arrival, so that memory holds the file and only a few parts of its ciphertext. */
  async function fetchOpening(
    att: AttachmentRecord,
    total: number,
    size: number,
    options: TransferOptions,
  ): Promise<Uint8Array> {
    const [key, nonce] = [hexToBytes(att.key), hexToBytes(att.nonce)];
    const bytes = new Uint8Array(size);
    const parts = splitParts(total, (partSizeFor(total) / BLOB_SEG) * SEALED_SEG);
    const openPart = (sealed: Uint8Array, { off }: Part) =>
      decryptSegmentsInto(bytes, key, nonce, sealed, off / SEALED_SEG);
    await fetchParts(att, parts, openPart, options);
    return bytes;
  }

  function fetchParallel(
    att: AttachmentRecord,
    total: number,
    options: TransferOptions,
  ): Promise<Uint8Array> {
    const size = sizeOf(att);
    const inSegments = att.enc === 2 && size !== null && total === v2CipherSize(size);
    return inSegments && !c.blobDecryptV2
      ? fetchOpening(att, total, size, options)
      : fetchThenOpen(att, total, options);
  }

  const readWhole = (
    att: AttachmentRecord,
    response: Response,
    options: TransferOptions = {},
  ): Promise<Uint8Array> =>
    readBody(response, {
      stallMs: c.net.timeoutMs(),
      limit: cipherLimit(att),
      onBytes: progressOf(Number(response.headers.get('content-length')), options),
      check: () => stopIfCancelled(options),
    });

  async function fetchFromHome(att: AttachmentRecord, options: TransferOptions): Promise<Uint8Array> {
    const ask = () => getRaw(att, { behind: sizeOf(att) ?? 0 });
    // The first try may have gone over an old connection that the homeserver had closed.
    const response = await ask().catch((error) =>
      codeOf(error) === 'timeout' ? Promise.reject(error) : ask(),
    );
    if (response.status === 404) {
      response.body?.cancel().catch(() => {});
      // Older homeservers give files by another route only, as text of twice the size.
      const { ciphertext } = await c._get(readingPath('get', att), trafficCatOfAtt(att));
      return open(att, hexToBytes(textOr(ciphertext, '')));
    }
    if (!response.ok)
      throw refusal('media/raw', response.status, await readJson(response, c.net.timeoutMs()));
    const total = Number(response.headers.get('content-length'));
    // On platforms without streams the whole file has arrived by now.
    if (!response.body || !total || response.headers.get('accept-ranges') !== 'bytes')
      return open(att, await readWhole(att, response, options));
    if (total > STREAMED_MAX) response.body?.cancel().catch(() => {});
    if (total > cipherLimit(att)) throw new OversizedBody();
    return total > STREAMED_MAX
      ? fetchParallel(att, total, options)
      : fetchThenOpen(att, total, options, response);
  }

  /** Reads the copy that the drive has of a file. Null without one: only saved messages of the user have it. */
  async function readDriveCopy({ drive }: AttachmentRecord): Promise<Uint8Array | null> {
    if (listOf(fieldsOf(drive).chunks).length === 0) return null;
    return c.driveFetchFile(drive as DriveFileManifest).catch(() => null);
  }

  return {
    async fetchAttachmentProgress(att, options = {}) {
      try {
        const bytes = await fetchFromHome(att, options);
        options.onProgress?.(100);
        return bytes;
      } catch (error) {
        const fromDrive = options.isCancelled?.() ? null : await readDriveCopy(att);
        if (fromDrive) return fromDrive;
        throw error;
      }
    },

    async fetchRange(att, start, end, { cat = null } = {}) {
      const size = sizeOf(att);
      if (att.enc !== 2 || size === null) return clip(await c.fetchAttachment(att), start, end);

      const { i0, ctStart, ctEnd, ptStart } = v2Range(size, start, end);
      const response = await getRaw(att, { range: [ctStart, ctEnd - 1], cat, behind: sizeOf(att) ?? 0 });
      if (response.status === 200) return clip(await open(att, await readWhole(att, response)), start, end);
      if (response.status !== 206) {
        throw refusal('range', response.status, await readJson(response, c.net.timeoutMs()));
      }
      const sealed = await readBody(response, { stallMs: c.net.timeoutMs(), limit: ctEnd - ctStart });
      // Each segment is sealed by itself, so an answer that was cut short would open as well.
      if (sealed.length !== ctEnd - ctStart) throw new AppError(WRONG_LENGTH, { code: 'damaged' });
      const bytes = decryptSegments(hexToBytes(att.key), hexToBytes(att.nonce), sealed, i0, segCount(size));
      return clip(bytes, Math.max(0, start) - ptStart, Math.min(size, end) - ptStart);
    },

    fetchAttachment: (att) => c.fetchAttachmentProgress(att),
  } satisfies Partial<MediaMembers>;
}
