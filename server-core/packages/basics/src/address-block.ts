/** Groups network addresses: one customer may have many, and limits count them as one caller. */
import { isIPv4, isIPv6 } from 'node:net';
import type { Owner } from './owner-tree.ts';

const GROUPS = 8;

/** The networks that an address lies in, the widest first. One customer may have a whole /48 of IPv6 addresses. */
export function networkOf(address: string): Owner {
  const block = addressBlock(address);
  if (isIPv4(block)) return [`${block.slice(0, block.lastIndexOf('.'))}.0/24`, block];
  const [a, b, c, d] = block.endsWith('::/64') ? block.slice(0, -'::/64'.length).split(':') : [];
  if (d === undefined) return [block, block, block];
  const half = d.padStart(4, '0').slice(0, 2);
  return [`${a}:${b}:${c}::/48`, `${a}:${b}:${c}:${half}00::/56`, block];
}

/**
 * The address under which limits count a caller. For IPv6 it is the /64 network, the least that a customer gets. An
 * IPv4 address inside an IPv6 one counts as IPv4, and any other text comes back as it is.
 */
export function addressBlock(address: string): string {
  const bare = address.split('%')[0] ?? '';
  if (!isIPv6(bare)) return address;
  const mapped = /^::ffff:(\d+\.\d+\.\d+\.\d+)$/i.exec(bare);
  if (mapped?.[1]) return mapped[1];
  const [head = '', tail] = bare.toLowerCase().split('::');
  const first = head ? head.split(':') : [];
  const last = tail ? tail.split(':') : [];
  const zeros = tail === undefined ? 0 : GROUPS - first.length - last.length - (bare.includes('.') ? 1 : 0);
  const groups = [...first, ...Array<string>(Math.max(0, zeros)).fill('0'), ...last];
  return `${groups
    .slice(0, 4)
    .map((group) => Number.parseInt(group, 16).toString(16))
    .join(':')}::/64`;
}
