/** Tells from a drive's address in which network the drive is. */
import { isIP } from 'node:net';
import { withoutMapping } from '@tarvesk/network';

const groupsOf = (ipv6: string): string[] => ipv6.split(':').filter(Boolean).slice(0, 3);

/** The network around an address. Drives in one network are likely to fail together. */
export function ipZone(address: string): string {
  const text = withoutMapping(address.trim()).trim();
  const parts = text.split('.');
  if (parts.length === 4) return `ip4:${parts.slice(0, 3).join('.')}`;
  return text.includes(':') ? `ip6:${groupsOf(text).join(':')}` : '';
}

/** The part of a volunteer's address that other nodes are told. It names his network, but is too little to find him. */
export function networkPart(address: string): string {
  const text = withoutMapping(address);
  if (isIP(text) === 4) return text.replace(/\d+$/, '0');
  return isIP(text) === 6 ? `${groupsOf(text).join(':')}::` : '';
}

export interface Located {
  zone: string;
  addr: string;
  endpoint: string;
  /** The network in which this node has seen the drive, or the drive's node. No drive can claim another one. */
  site: string;
}

/** The zone in which drives are likely to fail together: what the operator says, else the network, else the node. */
export function driveZone(drive: Located | undefined): string {
  if (!drive) return '?';
  if (drive.zone) return `z:${drive.zone.slice(0, 48)}`;
  const network = ipZone(drive.addr);
  if (network) return network;
  if (URL.canParse(drive.endpoint)) return `ep:${new URL(drive.endpoint).host}`;
  return drive.endpoint ? `ep:${drive.endpoint}` : '?';
}
