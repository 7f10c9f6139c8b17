/** The address at which one of this server's domains is reached from outside. */
export const baseAddressOf = (resolver: Record<string, string>, domain: string): string =>
  (Object.hasOwn(resolver, domain) && resolver[domain]) || `https://${domain}`;
