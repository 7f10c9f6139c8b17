/** Fetches the pages and pictures that users link to, but never from the private networks around this server. */
import { isIP } from 'node:net';
import { AppError, errorMessage } from '@tarvesk/basics';
import type { HttpClient, HttpReply } from '@tarvesk/platform';

export const TOTAL_MS = 15_000;
const REQ_MS = 8000;
const MIN_REQ_MS = 1000;
const MAX_REQUESTS = 4;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const LOCAL_NAME = /(^localhost|\.local|\.internal|\.lan)$/;

/** What the debug log says of a failed request, by the error code of the HTTP client. */
const REASONS: Record<string, string> = {
  PRIVATE_ADDRESS: 'private',
  ENOTFOUND: 'nxdomain',
  TIMEOUT: 'timeout',
  REPLY_TOO_LARGE: 'too big',
};

export interface FetchLimitedOptions {
  maxBytes: number;
  accept: string;
  deadline?: number;
  headers?: Record<string, string>;
  /** A longer reply is cut off at `maxBytes`, and does not fail. */
  truncate?: boolean;
}

export interface Fetched {
  body: Buffer;
  /** The content type in lower case, possibly with parameters. */
  ctype: string;
  /** The address that answered, after redirects. */
  url: string;
}

export type FetchLimited = (url: string, options: FetchLimitedOptions) => Promise<Fetched>;

interface FetchNeeds {
  readonly http: Pick<HttpClient, 'request'>;
  readonly now: () => number;
  /** Allows private addresses too, for developers who try previews with a local web server. */
  readonly allowLocal: boolean;
  /** An address for the `user-agent` header, where owners of websites read what fetches their pages. */
  readonly productUrl: string;
}

export const reasonOf = (error: unknown): string =>
  (error instanceof AppError && REASONS[String(error.code)]) || errorMessage(error);

function requireWebName({ protocol, hostname }: URL): void {
  if (protocol !== 'http:' && protocol !== 'https:') throw new Error('scheme');
  const name = hostname.replace(/\.$/, '');
  if (!isIP(name) && (!name.includes('.') || LOCAL_NAME.test(name))) throw new Error('local');
}

export function createFetchLimited({ http, now, allowLocal, productUrl }: FetchNeeds): FetchLimited {
  const userAgent = `Mozilla/5.0 (compatible; TarveskBot/2.0; +${productUrl})`;

  /** The HTTP client refuses private addresses when it connects, also those behind a host name. */
  function get(url: URL, left: number, options: FetchLimitedOptions): Promise<HttpReply> {
    const { maxBytes, truncate, accept, headers } = options;
    return http.request({
      url,
      headers: { 'user-agent': userAgent, accept, 'accept-language': 'ru,en;q=0.8', ...headers },
      timeoutMs: Math.max(MIN_REQ_MS, left),
      idleMs: Math.max(MIN_REQ_MS, Math.min(REQ_MS, left)),
      maxBytes,
      truncate,
      allowPrivate: allowLocal,
    });
  }

  return async (address, options) => {
    const deadline = options.deadline ?? now() + TOTAL_MS;
    let url = new URL(address);
    for (let requests = 0; requests < MAX_REQUESTS; requests++) {
      requireWebName(url);
      const left = deadline - now();
      if (left <= 0) throw new Error('timeout');
      const { status, headers, body } = await get(url, left, options);
      if (status === 200)
        return { body, ctype: (headers['content-type'] ?? '').toLowerCase(), url: url.href };
      if (!REDIRECTS.has(status)) throw new Error(`http ${status}`);
      if (!headers.location) throw new Error('bad redirect');
      url = new URL(headers.location, url);
    }
    throw new Error('too many redirects');
  };
}
