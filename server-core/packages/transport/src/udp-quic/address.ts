/** IPv4 addresses with their ports, as datagrams and candidates name them. */
import { lookup } from 'node:dns/promises';
import { isIPv4 } from 'node:net';
import { networkInterfaces } from 'node:os';

export interface UdpAddress {
  readonly address: string;
  readonly port: number;
}

export const addressText = ({ address, port }: UdpAddress): string => `${address}:${port}`;

export const sameAddress = (a: UdpAddress | null, b: UdpAddress): boolean =>
  a !== null && a.port === b.port && a.address === b.address;

/** Null for anything but a literal address: whoever sends candidates must not have names looked up. */
export function readAddress(text: string): UdpAddress | null {
  const colon = text.lastIndexOf(':');
  const [address, port] = [text.slice(0, colon).trim(), Number(text.slice(colon + 1))];
  return colon > 0 && isIPv4(address) && Number.isInteger(port) && port > 0 && port < 65_536
    ? { address, port }
    : null;
}

/**
 * Names are looked up once: a name given with every datagram would be looked up every time. Null also for what can't be an
 * address at all: strangers name some of them.
 */
export async function resolveAddress(host: string, port: number): Promise<UdpAddress | null> {
  try {
    const { address } = await lookup(host, { family: 4 });
    return readAddress(addressText({ address, port }));
  } catch {
    return null;
  }
}

export const localAddresses = (port: number): UdpAddress[] =>
  Object.values(networkInterfaces())
    .flatMap((addresses = []) => addresses)
    .filter(({ family, internal }) => family === 'IPv4' && !internal)
    .map(({ address }) => ({ address, port }));
