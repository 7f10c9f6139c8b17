/**
 * Settings of a build. A bundler defines these names, or a host sets them as globals before it loads the library. Those that
 * name services of one network are empty by default.
 */
declare const TARVESK_BANK_BASE: unknown;
declare const TARVESK_PROMO_SITE: unknown;
declare const TARVESK_HTTPS_ONLY_HOSTS: unknown;
declare const TARVESK_BOOTSTRAP_DNS_NAME: unknown;
declare const TARVESK_DOH_RESOLVERS: unknown;
declare const TARVESK_DRIVE_MIRRORS: unknown;

/** The address of the wallet service. */
export const BANK_BASE = typeof TARVESK_BANK_BASE === 'string' ? TARVESK_BANK_BASE : '';

/** The web site to which referral links lead, and its mirror for users in Russia. Scheme and host only. */
export const PROMO_SITE = typeof TARVESK_PROMO_SITE === 'string' ? TARVESK_PROMO_SITE : '';
export const PROMO_SITE_RU = PROMO_SITE.replace('://', '://ru.');

/** Domains, separated by commas, that are reached over TLS only, so that nobody on the way can read the token. */
export const HTTPS_ONLY_HOSTS: readonly string[] =
  typeof TARVESK_HTTPS_ONLY_HOSTS === 'string' ? TARVESK_HTTPS_ONLY_HOSTS.split(',').filter(Boolean) : [];

/** The name of the DNS record that announces new addresses of the network's services. */
export const BOOTSTRAP_DNS_NAME =
  typeof TARVESK_BOOTSTRAP_DNS_NAME === 'string' ? TARVESK_BOOTSTRAP_DNS_NAME : '';

/** Public resolvers that answer in JSON over HTTPS, separated by commas. */
export const DOH_RESOLVERS: readonly string[] = (
  typeof TARVESK_DOH_RESOLVERS === 'string'
    ? TARVESK_DOH_RESOLVERS
    : 'https://cloudflare-dns.com/dns-query,https://dns.google/resolve'
).split(',');

/**
 * Homeservers, separated by commas, that also know where the backup of a user's Favourites lies. They get the user's id and a
 * token.
 */
export const DRIVE_MIRRORS: readonly string[] =
  typeof TARVESK_DRIVE_MIRRORS === 'string' ? TARVESK_DRIVE_MIRRORS.split(',').filter(Boolean) : [];
