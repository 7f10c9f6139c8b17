/** Reads the homeserver address that a person typed, and lists where that homeserver may answer. */
import { AppError, withoutSlash } from '@tarvesk/basics';
import { HOMESERVER_PORTS } from '@tarvesk/wire';
import { HTTPS_ONLY_HOSTS } from '../build.ts';
import type { Client } from '../types/client.ts';

/** The TLS ports of homeservers, in the order in which they are tried. */
export const HTTPS_PORTS: readonly number[] = [443, 8443, 2053];

interface ServerInput {
  scheme: 'http' | 'https' | null;
  host: string;
  port: number | null;
}

export function parseServerInput(input: string): ServerInput {
  const text = withoutSlash(input);
  const [, scheme, rest = ''] = /^(?:(https?):\/\/)?(.*)$/is.exec(text) ?? [];
  const [, host, port] = /^([^/:]+)(?::(\d+))?/.exec(rest) ?? [];
  return {
    scheme: scheme ? (scheme.toLowerCase() === 'https' ? 'https' : 'http') : null,
    host: host ?? rest,
    port: port ? Number(port) : null,
  };
}

export const isTls = (url: string): boolean => parseServerInput(url).scheme === 'https';

/** Whether a host is reached over TLS only. Over plain HTTP, anybody on the way could read the login token. */
export function httpsOnlyHost(host: string, domains = HTTPS_ONLY_HOSTS): boolean {
  const name = host.trim().toLowerCase();
  return domains.some((domain) => name === domain || name.endsWith(`.${domain}`));
}

/** Base URLs to try, in order of preference. */
export function candidateUrls({ scheme, host, port }: ServerInput, domains = HTTPS_ONLY_HOSTS): string[] {
  const tlsOnly = httpsOnlyHost(host, domains);
  if (port !== null) {
    const chosen = scheme ?? (HTTPS_PORTS.includes(port) ? 'https' : 'http');
    if (tlsOnly && chosen !== 'https')
      throw new AppError(`Для ${host} допустим только https`, { code: 'bad-request' });
    return [`${chosen}://${host}:${port}`];
  }
  const tls = HTTPS_PORTS.map((tlsPort) => `https://${host}:${tlsPort}`);
  if (tlsOnly || scheme === 'https') return tls;
  const plainPorts = HOMESERVER_PORTS.filter((candidate) => !HTTPS_PORTS.includes(candidate));
  return [...tls, ...plainPorts.map((plainPort) => `http://${host}:${plainPort}`)];
}

/**
 * The address for requests to the user's homeserver: that of the cluster node `host`, or the home address when `host`
 * is empty. Once the homeserver has answered over TLS, plain HTTP is no longer used: somebody on the way could answer
 * there, and get the login.
 */
export function addressOf({ homeBase, tlsBase }: Pick<Client, 'homeBase' | 'tlsBase'>, host: string): string {
  const home = tlsBase && !isTls(homeBase) ? tlsBase : homeBase;
  if (!host) return home;
  try {
    const base = new URL(home);
    base.hostname = host;
    return base.origin;
  } catch {
    return `https://${host}`;
  }
}

/** The host name in an address; empty when the address can't be read. */
export function hostOf(url: string): string {
  try {
    return new URL(url).hostname;
  } catch {
    return '';
  }
}
