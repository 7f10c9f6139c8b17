/** The paths and ports of a homeserver. */

/** Under this path client programs reach their homeserver. */
export const CLIENT = '/_tarvesk/client/v1/';
/** Under this path homeservers reach each other; every POST to it is signed. */
export const FEDERATION = '/_tarvesk/federation/v1/';
export const DISCOVERY_PATH = '/.well-known/tarvesk/server';
/** The ports on which homeservers answer and are looked for. Some are those of mail, which networks rarely block. */
export const HOMESERVER_PORTS: readonly number[] = [443, 8801, 80, 993, 995, 587, 465, 143, 110, 25];
export const UDP_ANNOUNCE_PATH = '/_tarvesk/udp/announce';
export const CLUSTER_PATH = '/_tarvesk/cluster/msg';

/** The WebSocket on which a device gets the frames of this package. */
export const LIVE_PATH = '/_tarvesk/ws';
/** The WebSocket for a call that goes through the homeserver. */
export const RELAY_PATH = '/_tarvesk/relay';

/** Adds the parameters to the path, in the order given and without those that are null. */
export function withQuery(path: string, parameters: Readonly<Record<string, unknown>>): string {
  const query = Object.entries(parameters)
    .filter(([, value]) => value !== null)
    .map(([name, value]) => `${name}=${encodeURIComponent(String(value))}`);
  return `${path}?${query.join('&')}`;
}
