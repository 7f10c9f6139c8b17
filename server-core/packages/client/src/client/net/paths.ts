/** Addresses on the homeserver that more than one feature asks. */
export const CONFIG_PATH = '/_tarvesk/client/v1/config';
export const AUTH_UPGRADE_PATH = '/_tarvesk/client/v1/auth-upgrade';
export const SEND_PATH = '/_tarvesk/client/v1/send';
export const INBOX_PATH = '/_tarvesk/client/v1/inbox';
export const HISTORY_PATH = '/_tarvesk/client/v1/history';

/** The parameters in the order given, without those that are null. */
export function withQuery(path: string, parameters: Readonly<Record<string, unknown>>): string {
  const query = Object.entries(parameters)
    .filter(([, value]) => value !== null)
    .map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`);
  return `${path}?${query.join('&')}`;
}

export const bundlePath = (userId: string): string => withQuery('/_tarvesk/client/v1/bundle', { userId });
export const registryPath = (userId: string): string => withQuery('/_tarvesk/client/v1/devices', { userId });
