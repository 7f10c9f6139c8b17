/** Recognises addresses that lead to this machine itself. */
import { BlockList, isIP } from 'node:net';

const LOOPBACK = new BlockList();
LOOPBACK.addSubnet('127.0.0.0', 8, 'ipv4');
LOOPBACK.addAddress('::1', 'ipv6');

/**
 * Whether an IP address leads to this machine. IPv4 addresses in IPv6 form, such as `::ffff:127.0.0.1`, count as well.
 */
export function isLoopback(address: string): boolean {
  const family = isIP(address);
  return family !== 0 && LOOPBACK.check(address, family === 4 ? 'ipv4' : 'ipv6');
}

/** Whether a URL names this machine. Nothing is looked up, so a domain that leads here is not recognised. */
export function isOwnUrl(url: string): boolean {
  const name = URL.parse(url)?.hostname ?? '';
  return name === 'localhost' || isLoopback(name.replace(/^\[|\]$/g, ''));
}
