/** The caller's address, by its own connection unless a trusted proxy stands in front. */
import type { IncomingMessage } from 'node:http';

const plainIpv4 = (address: string): string => address.replace(/^::ffff:(?=\d+\.)/i, '');
const addressesIn = (header: string | string[] | undefined): string[] =>
  String(header ?? '')
    .split(',')
    .map((address) => plainIpv4(address.trim()))
    .filter(Boolean);

/** In the order in which they count where the operator names none. */
const HEADERS = ['cf-connecting-ip', 'x-real-ip', 'x-forwarded-for'];

/** For programs that have no setting for it: anybody else could name whom they like. */
export const LOCAL_PROXY = ['127.0.0.1', '::1'];

export function createClientIp(
  trustedProxies: readonly string[],
  onlyHeader = '',
): (request: Pick<IncomingMessage, 'socket' | 'headers'>) => string {
  const named = trustedProxies.map(plainIpv4);
  // A proxy that was told "localhost" comes from either address of this machine.
  const trusted = new Set(
    named.some((address) => LOCAL_PROXY.includes(address)) ? [...named, ...LOCAL_PROXY] : named,
  );
  // Whatever else a client writes into its headers passes most proxies unchanged, as this one does where the proxy doesn't set it.
  // So there it guards nothing, and without the usual one all clients would share an address.
  const headers = onlyHeader ? [onlyHeader.toLowerCase(), 'x-forwarded-for'] : HEADERS;
  return (request) => {
    const peer = plainIpv4(request.socket.remoteAddress ?? '');
    if (!trusted.has(peer)) return peer;
    for (const name of headers) {
      const addresses = addressesIn(request.headers[name]);
      // Each proxy adds the address that it saw: left of the last foreign one stands what the client claims.
      const seen = addresses.findLast((address) => !trusted.has(address)) ?? addresses[0];
      if (seen) return seen;
    }
    return peer;
  };
}
