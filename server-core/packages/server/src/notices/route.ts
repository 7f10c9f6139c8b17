/** A notice reaches its user here at once, and a user elsewhere through that user's homeserver. */

import { FEDERATION } from '@tarvesk/wire';
import type { Federation, FederationPostOptions } from '../federation/index.ts';
import type { Rules } from '../rules.ts';

export interface RoutingNeeds {
  rules: Pick<Rules, 'isLocal' | 'domainOf'>;
  federationPost: Federation['federationPost'];
}

/** Sends `body` to the route `name` of the user's homeserver; false when the user lives here. */
export const createRouteAway =
  ({ rules, federationPost }: RoutingNeeds) =>
  async (userId: string, name: string, body: object, options?: FederationPostOptions): Promise<boolean> => {
    if (rules.isLocal(userId)) return false;
    const domain = rules.domainOf(userId);
    if (domain) await federationPost(domain, FEDERATION + name, body, options);
    return true;
  };

export type RouteAway = ReturnType<typeof createRouteAway>;
