/** Tells whether a request comes from the person at this machine, who may see and do more than strangers. */
import type { IncomingMessage } from 'node:http';
import { isLoopback, isOwnUrl } from '@tarvesk/platform';
import { roadOf } from './packet.ts';

/** The headers by which a proxy says that it passes on somebody else's request. */
const FORWARDED = /^(?:forwarded|via|x-real-ip|x-client-ip|cf-connecting-ip|x-forwarded-.*)$/;

/**
 * Whether the operator at this machine asks. A loopback address alone doesn't prove it: a proxy here also connects from
 * there, for the whole world. So does the operator's browser for a stranger's page whose domain leads to this machine.
 */
export function isLocalOperator(
  request: Pick<IncomingMessage, 'socket' | 'headers' | 'httpVersion'>,
): boolean {
  const { socket, headers, httpVersion } = request;
  if (roadOf(request) !== null || !isLoopback(socket.remoteAddress ?? '')) return false;
  // A proxy that was never set up adds no header, but many of those still speak HTTP/1.0.
  if (httpVersion === '1.0' || Object.keys(headers).some((name) => FORWARDED.test(name))) return false;
  const { host = '', origin } = headers;
  if (!isOwnUrl(`http://${host}`)) return false;
  // A browser names the page in `origin` with every request that may change something.
  return origin === undefined || URL.parse(origin)?.host === URL.parse(`http://${host}`)?.host;
}
