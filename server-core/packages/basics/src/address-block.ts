/** Whom a limit counts as one caller. */
import { isIPv4, isIPv6 } from 'node:net';
import type { Owner } from './owner-tree.ts';

const GROUPS = 8;

/** A caller as a path. One IPv6 customer may have a /48, so each level counts, as does the /24 around an IPv4 address. */
export function networkOf(address: string): Owner {
  const block = addressBlock(address);
  if (isIPv4(block)) return [`${block.slice(0, block.lastIndexOf('.'))}.0/24`, block];
  const [a, b, c, d] = block.endsWith('::/64') ? block.slice(0, -'::/64'.length).split(':') : [];
  if (d === undefined) return [block, block, block];
  const half = d.padStart(4, '0').slice(0, 2);
  return [`${a}:${b}:${c}::/48`, `${a}:${b}:${c}:${half}00::/56`, block];
}

/** An IPv4 address, or the /64 network that is the least a customer has. Texts that are no IPv6 address come back as they are; an IPv4 address inside an IPv6 one counts as IPv4. */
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
