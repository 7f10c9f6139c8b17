/** The rules that hold for the whole server: whose domain is ours, who is local, who administers. */
import type { IncomingMessage } from 'node:http';
import { createClientIp } from '@tarvesk/service';
import { asText } from '@tarvesk/wire';
import type { Config } from './config/index.ts';
import type { Store } from './store/index.ts';

/** Rules that hold for the whole server. */
export interface Rules {
  readonly domain: string;
  readonly domains: readonly string[];
  isOurDomain(domain: unknown): boolean;
  domainOf(userId: unknown): string | undefined;
  isLocal(userId: unknown): boolean;
  isAdminUser(userId: unknown): boolean;
  readonly adminSet: ReadonlySet<string>;
  clientIp(request: IncomingMessage): string;
}

export function createRules(
  cfg: Pick<Config, 'domain' | 'admins' | 'trustedProxies'> & Partial<Pick<Config, 'clientIpHeader'>>,
  domains: readonly string[],
  store: Pick<Store, 'getAccount'>,
): Rules {
  const served = new Set([cfg.domain, ...domains]);
  // Nobody's name has capitals, however the operator writes it.
  const names = cfg.admins.filter(Boolean).map((name) => name.toLowerCase());
  const adminSet = new Set(names.map((name) => (name.includes(':') ? name : `${name}:${cfg.domain}`)));
  const isOurDomain = (domain: unknown) => {
    const name = String(domain ?? '');
    // A post asks this for every member of its room, and nearly all names are in lower case already.
    return served.has(name) || served.has(name.toLowerCase());
  };
  const domainOf = (userId: unknown) => {
    const text = asText(userId);
    const colon = text.indexOf(':');
    return colon < 0 || text.includes(':', colon + 1) ? undefined : text.slice(colon + 1);
  };
  return {
    domain: cfg.domain,
    domains,
    adminSet,
    isOurDomain,
    domainOf,
    isLocal: (userId) => isOurDomain(domainOf(userId)),
    isAdminUser: (userId) =>
      typeof userId === 'string' &&
      userId !== '' &&
      (Boolean(store.getAccount(userId)?.isAdmin) || adminSet.has(userId)),
    clientIp: createClientIp(cfg.trustedProxies, cfg.clientIpHeader),
  };
}
