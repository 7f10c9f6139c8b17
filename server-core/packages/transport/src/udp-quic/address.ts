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

/** Reads a numeric address. Null for a name: a peer's list must not make this device look up names. */
export function readAddress(text: string): UdpAddress | null {
  const colon = text.lastIndexOf(':');
  const [address, port] = [text.slice(0, colon).trim(), Number(text.slice(colon + 1))];
  return colon > 0 && isIPv4(address) && Number.isInteger(port) && port > 0 && port < 65_536
    ? { address, port }
    : null;
}

/**
 * Looks a name up once. If datagrams were sent to the name itself, each would look it up anew. Null for an unknown name
 * and for an impossible port.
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
