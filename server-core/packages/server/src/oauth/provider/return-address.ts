/** Addresses to which a browser is sent back. */
import { addressIn } from '@tarvesk/wire';

const LOCAL_HOSTS = ['localhost', '127.0.0.1'];

/** An address on the developer's own machine. */
export function isTestAddress(address: string): boolean {
  const url = URL.parse(address);
  return url?.protocol === 'http:' && LOCAL_HOSTS.includes(url.hostname);
}

/** Whether a site of this domain may have visitors sent to the address. */
export function redirectOk(address: string, siteDomain: string): boolean {
  const url = URL.parse(addressIn(address));
  if (!url || address.includes('#')) return false;
  if (isTestAddress(address)) return true;
  const domain = siteDomain.toLowerCase();
  return url.protocol === 'https:' && (url.hostname === domain || url.hostname.endsWith(`.${domain}`));
}

export function redirectWith(address: string, parameters: Record<string, string | null | undefined>): string {
  const url = new URL(address);
  for (const [name, value] of Object.entries(parameters)) {
    if (value !== null && value !== undefined) url.searchParams.set(name, value);
  }
  return url.href;
}
