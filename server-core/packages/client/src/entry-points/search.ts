/** Looks for the document with new addresses in several places at once, as some may be blocked or slow. */
import { BOOTSTRAP_DNS_NAME, DOH_RESOLVERS } from '../client/build.ts';
import { readJson } from '../client/net/body.ts';
import { withoutSlashes } from '../util/addresses.ts';
import { timeoutSignal } from '../util/timeout-signal.ts';
import { after } from '../util/timers.ts';
import { parseDohTxt } from './dns-text.ts';
import { type BootstrapDoc, isBootstrap, verifyBootstrap } from './document.ts';

export interface BootstrapSource {
  readonly kind: 'doh' | 'https';
  readonly url: string;
}

export interface FoundBootstrap {
  readonly doc: BootstrapDoc;
  /** The address from which the document came. */
  readonly source: string;
  /** Seconds by which the source's clock is ahead of the device's. */
  readonly skew: number | null;
}

export interface BootstrapSearch {
  readonly fetch?: (url: string, options: RequestInit) => Promise<Response>;
  readonly sources: readonly BootstrapSource[];
  /** The public keys of the network's maintainers, in hex. One of them must have signed the document. */
  readonly pubs: string | readonly string[];
  /** When the last accepted document was issued, Unix seconds. An older one is refused. */
  readonly prevAt?: number;
  readonly staggerMs?: number;
  readonly timeoutMs?: number;
  readonly now?: () => number;
}

const ACCEPT = {
  doh: { accept: 'application/dns-json' },
  https: { 'cache-control': 'no-cache' },
} as const;
const MAX_BYTES = 65_536;
/** Clocks that differ by fewer seconds than this count as equal, since an answer takes some time. */
const MIN_SKEW = 60;

/** DNS resolvers come first: they still answer when the network's own domains are blocked. */
export const bootstrapSources = (
  bases: readonly string[] = [],
  name: string = BOOTSTRAP_DNS_NAME,
): BootstrapSource[] => [
  ...DOH_RESOLVERS.map((resolver) => ({
    kind: 'doh' as const,
    url: `${resolver}?name=${encodeURIComponent(name)}&type=TXT`,
  })),
  ...withoutSlashes(bases).map((base) => ({ kind: 'https' as const, url: `${base}/api/bootstrap.json` })),
];

export function clockSkew(dateHeader: string | null | undefined, nowMs: number): number | null {
  const date = Date.parse(dateHeader ?? '');
  return Number.isNaN(date) ? null : Math.round((date - nowMs) / 1000);
}

async function ask({ kind, url }: BootstrapSource, search: BootstrapSearch): Promise<FoundBootstrap | null> {
  const { fetch = globalThis.fetch, pubs, prevAt = 0, timeoutMs = 8000, now = Date.now } = search;
  const response = await fetch(url, { headers: ACCEPT[kind], signal: timeoutSignal(timeoutMs) });
  if (!response.ok) return null;
  const answer = await readJson(response, timeoutMs, MAX_BYTES);
  const doc = kind === 'doh' ? parseDohTxt(answer) : answer;
  const skew = clockSkew(response.headers.get('date'), now());
  // The document's dates are compared with the source's clock. A device whose own clock is wrong would refuse every
  // document.
  const correction = skew !== null && Math.abs(skew) > MIN_SKEW ? skew : 0;
  const { ok } = verifyBootstrap(doc, pubs, { now: now() / 1000 + correction, prevAt });
  return ok && isBootstrap(doc) ? { doc, source: url, skew } : null;
}

/** Looks for the first valid document. Null when no source has one. Never fails. */
export function fetchBootstrap(search: BootstrapSearch): Promise<FoundBootstrap | null> {
  const { sources, staggerMs = 800 } = search;
  return new Promise((resolve) => {
    let unanswered = sources.length;
    if (unanswered === 0) resolve(null);
    const attempts = sources.map((source, place) =>
      after(
        place * staggerMs,
        async () => {
          const found = await ask(source, search).catch(() => null);
          unanswered--;
          if (!found && unanswered > 0) return;
          for (const attempt of attempts) attempt.stop();
          resolve(found);
        },
        { keepAlive: true },
      ),
    );
  });
}
