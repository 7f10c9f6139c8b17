/** A notice reaches its user here at once, and a user elsewhere through that user's homeserver. */
import type { Federation, FederationPostOptions, Rules } from '../services.ts';

const PREFIX = '/_tarvesk/federation/v1/';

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
    if (domain) await federationPost(domain, PREFIX + name, body, options);
    return true;
  };

export type RouteAway = ReturnType<typeof createRouteAway>;

/** The texts of a list that came from outside; anything else counts as an empty one. */
export const textsOf = (list: unknown, max = Number.POSITIVE_INFINITY): string[] =>
  Array.isArray(list)
    ? list.filter((item): item is string => typeof item === 'string' && item !== '').slice(0, max)
    : [];
