/**
 * Recognises requests that a page of another website has its visitor's browser send. They come from the visitor's
 * address, even to programs that only he can reach, so his address proves nothing.
 */
import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';
import { isLocalUrl } from '@tarvesk/platform';

/** A page may send these content types, or none, to another website without the browser asking that one first. */
const UNASKED = /^(?:text\/plain|application\/x-www-form-urlencoded|multipart\/form-data)?\s*(?:;|$)/i;

/** A stranger can own a public domain and let it lead to this machine. With a local name or an IP address he can't. */
const isPublicName = ({ href, hostname }: URL): boolean =>
  isIP(hostname.replace(/^\[|\]$/g, '')) === 0 && !isLocalUrl(href);

/** `isOwnName` says whether this program's own pages are opened under a name. */
export function isForeignPage(
  { method, headers }: Pick<IncomingMessage, 'method' | 'headers'>,
  isOwnName: (name: string) => boolean,
): boolean {
  const { origin, host, authorization = '', 'content-type': type = '' } = headers;
  if (origin === undefined) return false;
  const page = URL.parse(origin);
  const asked = URL.parse(`http://${host}`);
  // A stranger's page can let its own domain lead to this machine for a moment, but only over plain HTTP: it has no
  // certificate here. A page that hides its address is suspected too, unless it sends `sec-fetch-site`, as over HTTPS.
  const mayBeMisled = page
    ? page.protocol === 'http:' && page.hostname === asked?.hostname
    : headers['sec-fetch-site'] === undefined;
  if (mayBeMisled && asked && isPublicName(asked) && !isOwnName(asked.hostname)) return true;
  if (page && page.host === asked?.host) return false;
  return method === 'POST' && UNASKED.test(type) && !authorization.startsWith('Bearer ');
}
