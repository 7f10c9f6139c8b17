/** Whether a request comes from the person at this machine, whom a program tells and allows more than strangers. */
import type { IncomingMessage } from 'node:http';
import { isLoopback, isOwnUrl } from '@tarvesk/platform';
import { roadOf } from './packet.ts';

/** By these a proxy says that it speaks for somebody else. */
const FORWARDED = /^(?:forwarded|via|x-real-ip|x-client-ip|cf-connecting-ip|x-forwarded-.*)$/;

/**
 * A loopback address alone proves nothing: a proxy on this machine connects from there for the whole world, and so does
 * the operator's browser for any page whose name was made to lead here.
 */
export function isLocalOperator(
  request: Pick<IncomingMessage, 'socket' | 'headers' | 'httpVersion'>,
): boolean {
  const { socket, headers, httpVersion } = request;
  if (roadOf(request) !== null || !isLoopback(socket.remoteAddress ?? '')) return false;
  // Proxies that were told nothing add no header, but many of them still speak the old version.
  if (httpVersion === '1.0' || Object.keys(headers).some((name) => FORWARDED.test(name))) return false;
  const { host = '', origin } = headers;
  if (!isOwnUrl(`http://${host}`)) return false;
  // Browsers name the page that asks wherever a request may change something.
  return origin === undefined || URL.parse(origin)?.host === URL.parse(`http://${host}`)?.host;
}
