/** Whom a limit counts as one caller: an IPv4 address, or the /64 network that one IPv6 customer is given whole. */
import { isIPv6 } from 'node:net';

const GROUPS = 8;

/** Texts that are no IPv6 address come back as they are; an IPv4 address inside an IPv6 one counts as IPv4. */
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
