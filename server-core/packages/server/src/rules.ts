/** Rules that hold for the whole server: which domains it serves, which users are its own, who administers it. */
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
  /** The configured administrators by their whole names, as `namedAdmins` gives them. */
  const adminSet = new Set(cfg.admins);
  const isOurDomain = (domain: unknown) => {
    const name = String(domain ?? '');
    // Nearly all names are in lower case already. A post in a large room asks this for thousands of members.
    return served.has(name) || served.has(name.toLowerCase());
  };
  const domainOf = (userId: unknown) => {
    const text = asText(userId);
    const colon = text.indexOf(':');
    // Longer ids count as wrong. The outbox would keep a domain of megabytes, and read it at each start.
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
    /** The bot with which users of this server make their own bots in a chat. */
    fatherBot: FATHER + cfg.domain,
    /**
     * Whether the user is `fatherBot`, also under a former domain of the server. Every message asks this, so the
     * cheapest test comes first.
     */
    isFatherBot: (userId: unknown): boolean =>
      asText(userId).startsWith(FATHER) && isOurDomain(domainOf(userId)),
    domains,
    adminSet,
    isOurDomain,
    /** Whether a page of this server may be opened under this host name. */
    isOwnName: (name: string): boolean =>
      name === signInPage || [...served].some((domain) => `.${name}`.endsWith(`.${domain.toLowerCase()}`)),
    domainOf,
    /**
     * Whether the homeserver of `domain` is the user's own. Never true for null, which stands for a homeserver that has
     * not proven its name.
     */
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
