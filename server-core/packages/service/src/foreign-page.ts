/**
 * Requests that a page of another website has its visitor's browser make. They come with the visitor's address, also to
 * programs that only he can reach, so that nothing may be built on where they come from.
 */
import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';
import { isLocalUrl } from '@tarvesk/platform';

/** What browsers send to any server without asking it first; no type at all is one of them. */
const UNASKED = /^(?:text\/plain|application\/x-www-form-urlencoded|multipart\/form-data)?\s*(?:;|$)/i;

/** Only in public can a stranger have a name that he then makes to lead here. */
const isPublicName = ({ href, hostname }: URL): boolean =>
  isIP(hostname.replace(/^\[|\]$/g, '')) === 0 && !isLocalUrl(href);

/** `isOwnName` knows the names by which this program's own pages are opened. */
export function isForeignPage(
  { method, headers }: Pick<IncomingMessage, 'method' | 'headers'>,
  isOwnName: (name: string) => boolean,
): boolean {
  const { origin, host, authorization = '', 'content-type': type = '' } = headers;
  if (origin === undefined) return false;
  const page = URL.parse(origin);
  const asked = URL.parse(`http://${host}`);
  // A name that leads here for a moment has no certificate. A page can hide its own address, but not add this header,
  // which browsers send over TLS alone.
  const mayBeMisled = page
    ? page.protocol === 'http:' && page.hostname === asked?.hostname
    : headers['sec-fetch-site'] === undefined;
  if (mayBeMisled && asked && isPublicName(asked) && !isOwnName(asked.hostname)) return true;
  if (page && page.host === asked?.host) return false;
  return method === 'POST' && UNASKED.test(type) && !authorization.startsWith('Bearer ');
}
