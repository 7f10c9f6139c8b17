/** Reads from update mirrors, which nobody trusts: only so many bytes, and only for so long. */
import { createHash } from 'node:crypto';
import { open } from 'node:fs/promises';
import { errorMessage } from '@tarvesk/basics';

export type Fetch = typeof fetch;

/** A download ends when nothing has arrived for so long. */
const IDLE_MS = 60_000;
const MANIFEST_BYTES = 1024 * 1024;
/** The largest package when the manifest gives no size. */
const PACKAGE_BYTES = 1024 ** 3;

/** Why a request failed: `fetch` says only that it did, and its error's `cause` says why. */
export function reasonOf(error: unknown): string {
  const { cause } = error instanceof Error ? error : {};
  return cause instanceof Error && cause.message ? cause.message : errorMessage(error) || 'сбой';
}

interface Exchange {
  readonly fetch: Fetch;
  /** The longest time for the whole reply. Without it a download may last as long as bytes arrive. */
  readonly timeoutMs?: number;
  readonly refusal?: (status: number) => string;
}

/** Gives `take` each piece of a successful reply in turn. It may throw to end the download. */
async function read(
  url: string,
  { fetch, timeoutMs, refusal = (status) => `HTTP ${status}` }: Exchange,
  take: (piece: Uint8Array, announced: number) => unknown,
): Promise<void> {
  const stall = new AbortController();
  const stalled = () => stall.abort(new Error(`нет данных ${IDLE_MS / 1000} с`));
  let watch = setTimeout(stalled, IDLE_MS);
  const limits = timeoutMs === undefined ? [] : [AbortSignal.timeout(timeoutMs)];
  const signal = AbortSignal.any([stall.signal, ...limits]);
  try {
    const response = await fetch(url, {
      signal,
      cache: 'no-store',
      headers: { 'cache-control': 'no-cache' },
    });
    if (!response.ok) {
      await response.body?.cancel();
      throw new Error(refusal(response.status));
    }
    const announced = Number(response.headers.get('content-length')) || 0;
    for await (const piece of response.body ?? []) {
      clearTimeout(watch);
      watch = setTimeout(stalled, IDLE_MS);
      await take(piece, announced);
    }
  } finally {
    clearTimeout(watch);
  }
}

/** Fetches a manifest and reads its JSON. Throws a `SyntaxError` for other texts. */
export async function fetchManifest(feed: string, exchange: Exchange): Promise<unknown> {
  const pieces: Uint8Array[] = [];
  let length = 0;
  // Each request has a new address: a cache on the way may ignore the headers and answer with an old manifest.
  const url = `${feed}${feed.includes('?') ? '&' : '?'}t=${Date.now()}`;
  await read(url, exchange, (piece) => {
    length += piece.length;
    if (length > MANIFEST_BYTES) throw new Error('манифест слишком большой');
    pieces.push(piece);
  });
  return JSON.parse(Buffer.concat(pieces).toString());
}

export interface Download extends Exchange {
  readonly url: string;
  readonly file: string;
  /** The package's size in bytes. 0: unknown. */
  readonly size: number;
  readonly wrongSize: (length: number, size: number) => string;
  readonly onProgress?: (percent: number) => void;
}

/** Writes the package as it comes and returns its SHA-256. A package of another size fails. */
export async function download({
  url,
  file,
  size,
  wrongSize,
  onProgress,
  ...exchange
}: Download): Promise<string> {
  const hash = createHash('sha256');
  const target = await open(file, 'w', 0o600);
  let length = 0;
  const refuse = () => new Error(wrongSize(length, size || PACKAGE_BYTES));
  try {
    await read(url, exchange, async (piece, announced) => {
      length += piece.length;
      if (length > (size || PACKAGE_BYTES)) throw refuse();
      hash.update(piece);
      await target.writeFile(piece);
      if (announced > 0) onProgress?.(Math.min(100, Math.round((length * 100) / announced)));
    });
    if (size && length !== size) throw refuse();
  } finally {
    await target.close();
  }
  return hash.digest('hex');
}
