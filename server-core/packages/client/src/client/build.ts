/**
 * Settings of a build. A bundler defines these names, or a host sets them as globals before it loads the library.
 * Both default to nothing, since they name the services of one network.
 */
declare const TARVESK_BANK_BASE: unknown;
declare const TARVESK_HTTPS_ONLY_HOSTS: unknown;

/** Base address of the wallet service. */
export const BANK_BASE = typeof TARVESK_BANK_BASE === 'string' ? TARVESK_BANK_BASE : '';

/** Domains, separated by commas, that are reached over TLS only, so that nobody on the way can read the token. */
export const HTTPS_ONLY_HOSTS: readonly string[] =
  typeof TARVESK_HTTPS_ONLY_HOSTS === 'string' ? TARVESK_HTTPS_ONLY_HOSTS.split(',').filter(Boolean) : [];
