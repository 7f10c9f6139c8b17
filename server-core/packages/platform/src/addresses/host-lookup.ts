/**
 * Finds the addresses of hosts. Strangers choose many of the names, so a silent name server must not delay other
 * look-ups.
 */
import type { LookupAddress } from 'node:dns';
import { Resolver, lookup as systemLookup } from 'node:dns/promises';
import { readFile } from 'node:fs/promises';
import { isIP } from 'node:net';
import { BoundedMap } from '@tarvesk/basics';

export type HostLookup = (host: string) => Promise<LookupAddress[]>;

const TRIES = 2;
/** How long the look-up waits for IPv6 addresses once the IPv4 ones are known, or the other way round. */
const OTHER_FAMILY_MS = 300;
/** How long answers and failures are remembered: one exchange looks up its host several times. */
const REMEMBERED_MS = 25_000;
const MAX_HOSTS = 10_000;
/** Names such as "localhost" or "printer.local", which the system finds without a name server. */
export const isLocalName = (host: string): boolean => /^[^.]+$|\.(?:localhost|local)$/.test(host);
const HOSTS_FILE =
  process.platform === 'win32' ? `${process.env.SystemRoot}\\System32\\drivers\\etc\\hosts` : '/etc/hosts';

export interface HostLookupOptions {
  /** Name servers as "address:port"; those of the machine by default. */
  servers?: readonly string[];
  /** How long one try waits for a name server. There are two tries. */
  tryMs?: number;
  now?: () => number;
}

const lookupOfSystem: HostLookup = (host) => systemLookup(host, { all: true });

const toAddresses = (found: readonly string[]): LookupAddress[] =>
  found.map((address) => ({ address, family: isIP(address) }));

async function fromHostsFile(host: string): Promise<LookupAddress[]> {
  const text = (await readFile(HOSTS_FILE, 'utf8').catch(() => '')).toLowerCase();
  // Some hosts files block a hundred thousand names. Parsing such a file for each host would hold up the program.
  if (!text.includes(host)) return [];
  const lines = text.split('\n').map((line) => line.replace(/#.*/, '').trim().split(/\s+/));
  return toAddresses(
    lines.flatMap(([address = '', ...names]) => (names.includes(host) && isIP(address) ? address : [])),
  );
}

/**
 * Replaces the system's look-up, which takes two names at a time in the whole process and waits half a minute for each.
 * This one takes any number at once and waits three seconds.
 */
export function createHostLookup({
  servers,
  tryMs = 1500,
  now = Date.now,
}: HostLookupOptions = {}): HostLookup {
  const known = new BoundedMap<string, Promise<LookupAddress[]>>({
    max: MAX_HOSTS,
    ttlMs: REMEMBERED_MS,
    now,
  });
  let made: { readonly resolver: Resolver; readonly at: number } | undefined;

  /** Makes a new resolver now and then. An old one doesn't notice that a laptop has changed networks. */
  function freshResolver(): Resolver {
    if (made && Math.abs(now() - made.at) < REMEMBERED_MS) return made.resolver;
    const resolver = new Resolver({ timeout: tryMs, maxTimeout: tryMs, tries: TRIES });
    if (servers) resolver.setServers(servers);
    made = { resolver, at: now() };
    return resolver;
  }

  async function fromDns(host: string): Promise<LookupAddress[]> {
    const resolver = freshResolver();
    const families = [resolver.resolve4(host), resolver.resolve6(host)];
    const first = await Promise.any(families).catch(() => null);
    if (first === null) {
      const [failed] = await Promise.allSettled(families);
      const error: unknown = failed?.status === 'rejected' ? failed.reason : undefined;
      // This error means that the resolver found no name server. The system may know one, so its own look-up is used.
      if (error instanceof Error && 'code' in error && error.code === 'ECONNREFUSED')
        return lookupOfSystem(host);
      throw error;
    }
    const late = new Promise<string[]>((resolve) => setTimeout(resolve, OTHER_FAMILY_MS, []).unref());
    const found = await Promise.all(families.map((family) => Promise.race([family.catch(() => []), late])));
    return toAddresses(found.flat());
  }

  async function find(host: string): Promise<LookupAddress[]> {
    if (isIP(host)) return toAddresses([host]);
    if (isLocalName(host)) return lookupOfSystem(host);
    const named = await fromHostsFile(host);
    return named.length > 0 ? named : fromDns(host);
  }

  return (name) => {
    const host = name.toLowerCase().replace(/\.$/, '');
    let found = known.get(host);
    if (!found) {
      found = find(host);
      known.set(host, found);
    }
    return found;
  };
}
