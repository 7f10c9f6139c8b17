/** Downloads a release's package and checks it by the SHA-256 of the signed manifest. */
import { mirrorUrl, type ReleasePackage } from '@tarvesk/network/releases';
import type { Offer } from './choose-release.ts';
import { download, type Fetch, reasonOf } from './fetch-limited.ts';

export interface PackageRequest {
  readonly offers: readonly Offer[];
  readonly packageOf: (manifest: Offer['manifest']) => ReleasePackage | null | undefined;
  /** The file into which the package is written. */
  readonly file: string;
  readonly timeoutMs?: number;
  readonly fetch: Fetch;
  readonly texts: {
    readonly mismatch: string;
    readonly wrongSize?: (length: number, size: number) => string;
    readonly refusal?: (status: number) => string;
  };
  readonly onProgress?: (percent: number) => void;
  readonly log: (line: string) => void;
}

async function fetchOne({ feed, manifest }: Offer, request: PackageRequest): Promise<void> {
  const { packageOf, texts, ...exchange } = request;
  const { url, name = '', size, sha256 } = packageOf(manifest) ?? {};
  const { mismatch, refusal, wrongSize = () => mismatch } = texts;
  if (!sha256) throw new Error(mismatch);
  const found = await download({
    ...exchange,
    ...(refusal && { refusal }),
    wrongSize,
    url: mirrorUrl(feed, url || name),
    size: Number(size) || 0,
  });
  if (found !== sha256.toLowerCase()) throw new Error(mismatch);
}

/**
 * Asks the next mirror when one has no package or a bad one. Returns the offer whose package was good.
 */
export async function fetchPackage(request: PackageRequest): Promise<Offer> {
  let failure: unknown = new Error('нет зеркала с пакетом');
  for (const offer of request.offers) {
    try {
      await fetchOne(offer, request);
      return offer;
    } catch (error) {
      failure = new Error(reasonOf(error), { cause: error });
      request.log(`пакет с ${new URL(offer.feed).host} не годится: ${reasonOf(error)}`);
    }
  }
  throw failure;
}
