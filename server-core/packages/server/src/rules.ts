/** The rules that hold for the whole server: whose domain is ours, who is local, who administers. */
import type { IncomingMessage } from 'node:http';
import { createClientIp } from '@tarvesk/service';
import { asText, isUserId, LONGEST_ID } from '@tarvesk/wire';
import type { Config } from './config/index.ts';
import type { Store } from './store/index.ts';

const FATHER = 'tarveskfather:';

export function createRules(
  cfg: Pick<Config, 'domain' | 'admins' | 'trustedProxies'> &
    Partial<Pick<Config, 'clientIpHeader' | 'oauthIssuer'>>,
  domains: readonly string[],
  store: Pick<Store, 'getAccount'>,
) {
  const served = new Set([cfg.domain, ...domains]);
  /** By their whole names, as `namedAdmins` gives them. */
  const adminSet = new Set(cfg.admins);
  const isOurDomain = (domain: unknown) => {
    const name = String(domain ?? '');
    // A post asks this for every member of its room, and nearly all names are in lower case already.
    return served.has(name) || served.has(name.toLowerCase());
  };
  const domainOf = (userId: unknown) => {
    const text = asText(userId);
    const colon = text.indexOf(':');
    // Of a name of megabytes the outbox would hold the domain, and read it at each start.
    return colon < 0 || text.length > LONGEST_ID || text.includes(':', colon + 1)
      ? undefined
      : text.slice(colon + 1);
  };
  const clientIp: (request: IncomingMessage) => string = createClientIp(
    cfg.trustedProxies,
    cfg.clientIpHeader,
  );
  const signInPage = URL.parse(cfg.oauthIssuer ?? '')?.hostname;
  return {
    domain: cfg.domain,
    /** Makes the bots of its users in a chat. */
    fatherBot: FATHER + cfg.domain,
    /** Also that of a former domain. Every message asks, and hardly any is for it. */
    isFatherBot: (userId: unknown): boolean =>
      asText(userId).startsWith(FATHER) && isOurDomain(domainOf(userId)),
    domains,
    adminSet,
    isOurDomain,
    /** Whether pages of this server are opened under the name. */
    isOwnName: (name: string): boolean =>
      name === signInPage || [...served].some((domain) => `.${name}`.endsWith(`.${domain.toLowerCase()}`)),
    domainOf,
    /** Null stands for a server that has not proven its name: nobody is known to be from there. */
    isUserOf: (userId: unknown, domain: string | null): userId is string =>
      isUserId(userId) && domainOf(userId) === domain,
    isLocal: (userId: unknown): boolean => isOurDomain(domainOf(userId)),
    isAdminUser: (userId: unknown): boolean =>
      typeof userId === 'string' &&
      userId !== '' &&
      (Boolean(store.getAccount(userId)?.isAdmin) || adminSet.has(userId)),
    clientIp,
  };
}

export type Rules = ReturnType<typeof createRules>;
