/** Addresses of drives: masked where everybody reads them, and what they say about where a drive stands. */
import { isIP } from 'node:net';

const LOOPBACK = /^(?:127\.\d+\.\d+\.\d+|\[?::1\]?)(:\d+)?$/;
const IPV4 = /^\d{1,3}((?:\.\d{1,3}){3}(?::\d+)?)$/;
const IPV6 = /^(\[?)[0-9a-f]{1,4}(:[0-9a-f:]*\]?(?::\d+)?)$/i;

export const withoutMapping = (address: string): string => address.replace(/^::ffff:/i, '');

/** For the public health document: enough to tell one's own drives apart, too little to find anybody's. */
export function maskAddr(address: unknown): string {
  const text = withoutMapping(
    String(address ?? '')
      .replace(/^\w+:\/\//, '')
      .replace(/\/.*$/s, ''),
  );
  const loopback = LOOPBACK.exec(text);
  if (loopback) return `localhost${loopback[1] ?? ''}`;
  const ipv4 = IPV4.exec(text);
  if (ipv4) return `XX${ipv4[1]}`;
  const ipv6 = text.split(':').length > 2 ? IPV6.exec(text) : null;
  return ipv6 ? `${ipv6[1]}XX${ipv6[2]}` : text;
}

const groupsOf = (ipv6: string): string[] => ipv6.split(':').filter(Boolean).slice(0, 3);

/** The network around an address: what stands in one of them is likely to fail together. */
export function ipZone(address: string): string {
  const text = withoutMapping(address.trim()).trim();
  const parts = text.split('.');
  if (parts.length === 4) return `ip4:${parts.slice(0, 3).join('.')}`;
  return text.includes(':') ? `ip6:${groupsOf(text).join(':')}` : '';
}

/** What other nodes learn of a volunteer's address: `ipZone` gives the same for it. */
export function networkPart(address: string): string {
  const text = withoutMapping(address);
  if (isIP(text) === 4) return text.replace(/\d+$/, '0');
  return isIP(text) === 6 ? `${groupsOf(text).join(':')}::` : '';
}

export interface Located {
  zone: string;
  addr: string;
  endpoint: string;
}

/** The failure domain of a drive: what its operator says, else its network, else its node. */
export function driveZone(drive: Located | undefined): string {
  if (!drive) return '?';
  if (drive.zone) return `z:${drive.zone.slice(0, 48)}`;
  const network = ipZone(drive.addr);
  if (network) return network;
  if (URL.canParse(drive.endpoint)) return `ep:${new URL(drive.endpoint).host}`;
  return drive.endpoint ? `ep:${drive.endpoint}` : '?';
}
