/** Finds the caller's IP address: that of the connection, or the one that a trusted proxy names in a header. */
import type { IncomingMessage } from 'node:http';

const plainIpv4 = (address: string): string => address.replace(/^::ffff:(?=\d+\.)/i, '');
const addressesIn = (header: string | string[] | undefined): string[] =>
  String(header ?? '')
    .split(',')
    .map((address) => plainIpv4(address.trim()))
    .filter(Boolean);

/** The headers in which proxies name the caller. The first that is set counts, unless the operator has chosen one. */
const HEADERS = ['cf-connecting-ip', 'x-real-ip', 'x-forwarded-for'];

/** The trusted proxies of programs that have no setting for them: those on this machine. */
export const LOCAL_PROXY = ['127.0.0.1', '::1'];

export function createClientIp(
  trustedProxies: readonly string[],
  onlyHeader = '',
): (request: Pick<IncomingMessage, 'socket' | 'headers'>) => string {
  const named = trustedProxies.map(plainIpv4);
  // A proxy on this machine may connect over IPv4 or IPv6, whichever address the operator has named.
  const trusted = new Set(
    named.some((address) => LOCAL_PROXY.includes(address)) ? [...named, ...LOCAL_PROXY] : named,
  );
  // Clients can write other headers than the chosen one themselves. Only `x-forwarded-for` still counts: otherwise all
  // clients of a proxy that doesn't set the chosen header would share one address.
  const headers = onlyHeader ? [onlyHeader.toLowerCase(), 'x-forwarded-for'] : HEADERS;
  return (request) => {
    const peer = plainIpv4(request.socket.remoteAddress ?? '');
    if (!trusted.has(peer)) return peer;
    for (const name of headers) {
      const addresses = addressesIn(request.headers[name]);
      // Each proxy appends the address from which it was called. What stands before the last untrusted address may be
      // invented by the client.
      const seen = addresses.findLast((address) => !trusted.has(address)) ?? addresses[0];
      if (seen) return seen;
    }
    return peer;
  };
}
