/** Tells addresses of the public internet from those of this machine and of private networks. */
import { BlockList, isIP } from 'node:net';

const NOT_PUBLIC_4 = [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.0.2.0', 24],
  ['192.88.99.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['198.51.100.0', 24],
  ['203.0.113.0', 24],
  ['224.0.0.0', 3],
] as const;

const NOT_PUBLIC_6 = [
  ['2001::', 23],
  ['2001:db8::', 32],
  ['2002::', 16],
  ['3fff::', 20],
] as const;

function blockList(ranges: readonly (readonly [string, number])[], family: 'ipv4' | 'ipv6'): BlockList {
  const list = new BlockList();
  for (const [net, prefix] of ranges) list.addSubnet(net, prefix, family);
  return list;
}

const reserved4 = blockList(NOT_PUBLIC_4, 'ipv4');
const reserved6 = blockList(NOT_PUBLIC_6, 'ipv6');
const global6 = blockList([['2000::', 3]], 'ipv6');
/** IPv6 addresses that carry an IPv4 address in their last 32 bits: mapped ones, and those of IPv6-only networks. */
const carriers4 = blockList(
  [
    ['::ffff:0:0', 96],
    ['64:ff9b::', 96],
  ],
  'ipv6',
);

/**
 * Whether an IP address belongs to the public internet. It must be written as the system's look-up writes it; any other
 * text counts as not public.
 */
export function isPublicAddress(ip: string): boolean {
  const family = isIP(ip);
  if (family === 4) return !reserved4.check(ip, 'ipv4');
  if (family !== 6 || ip.includes('%')) return false;
  if (carriers4.check(ip, 'ipv6')) return isPublicAddress(carriedAddress(ip));
  return global6.check(ip, 'ipv6') && !reserved6.check(ip, 'ipv6');
}

function carriedAddress(ip: string): string {
  // The URL parser writes all forms of an IPv6 address in one way: as hexadecimal groups.
  const groups = new URL(`http://[${ip}]/`).hostname.slice(1, -1).split('::').at(-1) ?? '';
  const [low = 0, high = 0] = groups
    .split(':')
    .map((group) => Number.parseInt(group || '0', 16))
    .reverse();
  return [high >> 8, high & 255, low >> 8, low & 255].join('.');
}
