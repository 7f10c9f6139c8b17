/** Recognises addresses that lead to this machine itself. */
import { BlockList, isIP } from 'node:net';

const LOOPBACK = new BlockList();
LOOPBACK.addSubnet('127.0.0.0', 8, 'ipv4');
LOOPBACK.addAddress('::1', 'ipv6');

/** An IPv4 address in IPv6 form, such as `::ffff:127.0.0.1`, counts as well. */
export function isLoopback(address: string): boolean {
  const family = isIP(address);
  return family !== 0 && LOOPBACK.check(address, family === 4 ? 'ipv4' : 'ipv6');
}

/** Looks at the URL's text only. A domain that leads to this machine is not recognised. */
export function isOwnUrl(url: string): boolean {
  const name = URL.parse(url)?.hostname ?? '';
  return name === 'localhost' || isLoopback(name.replace(/^\[|\]$/g, ''));
}
