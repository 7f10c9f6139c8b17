/** Where a homeserver is reached. */

/** Under this path client programs reach their homeserver. */
export const CLIENT = '/_tarvesk/client/v1/';
/** Under this path homeservers reach each other; every POST to it is signed. */
export const FEDERATION = '/_tarvesk/federation/v1/';
export const DISCOVERY_PATH = '/.well-known/tarvesk/server';
/** Where homeservers answer, and are looked for: mail ports are rarely blocked. */
export const HOMESERVER_PORTS: readonly number[] = [443, 8801, 80, 993, 995, 587, 465, 143, 110, 25];
export const UDP_ANNOUNCE_PATH = '/_tarvesk/udp/announce';
export const CLUSTER_PATH = '/_tarvesk/cluster/msg';

/** WebSocket of a device: frames of this package. */
export const LIVE_PATH = '/_tarvesk/ws';
/** WebSocket of a call that goes through the homeserver. */
export const RELAY_PATH = '/_tarvesk/relay';

/** The parameters in the order given, without those that are null. */
export function withQuery(path: string, parameters: Readonly<Record<string, unknown>>): string {
  const query = Object.entries(parameters)
    .filter(([, value]) => value !== null)
    .map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`);
  return `${path}?${query.join('&')}`;
}
