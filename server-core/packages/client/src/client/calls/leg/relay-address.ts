/** The addresses of media relays as homeservers and offers write them. */
import { STEALTH_PORT } from '@tarvesk/transport';
import type { RelayAddress, RelayCandidate } from './types.ts';

export function parseRelay(text: string | null | undefined): RelayAddress {
  const address = text ?? '';
  if (/^wss?:\/\//i.test(address)) return { ws: true, url: address };
  const [host, port] = address.replace(/^stealth:\/\//, '').split(':');
  return { host: host || '127.0.0.1', port: port ? Number(port) : STEALTH_PORT };
}

/**
 * The name ends up in log lines and `relayUsed`, so it leaves out `psk`.
 */
export function relayName(candidate: RelayCandidate): string {
  if (typeof candidate === 'string') return candidate;
  return candidate.ws ? candidate.url : `${candidate.host}:${candidate.port}`;
}
