/** The caller's address, by its own connection unless a trusted proxy stands in front. */
import type { IncomingMessage } from 'node:http';

const plainIpv4 = (address: string): string => address.replace(/^::ffff:(?=\d+\.)/i, '');
const first = (header: string | string[] | undefined): string =>
  (Array.isArray(header) ? header[0] : header)?.split(',')[0]?.trim() ?? '';

export function createClientIp(trustedProxies: readonly string[]): (request: IncomingMessage) => string {
  const trusted = new Set(trustedProxies.map(plainIpv4));
  return ({ socket, headers }) => {
    const peer = plainIpv4(socket.remoteAddress ?? '');
    if (!trusted.has(peer)) return peer;
    return (
      first(headers['cf-connecting-ip']) ||
      first(headers['x-real-ip']) ||
      first(headers['x-forwarded-for']) ||
      peer
    );
  };
}
