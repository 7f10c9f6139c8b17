/** Gives each group of routes what it needs. */
import type { HttpClient } from '@tarvesk/platform';
import type { Administration } from '../administration/index.ts';
import { type ClusterManager, clusterRoutes } from '../cluster/index.ts';
import { accountEndRoutes } from '../http/account-end/index.ts';
import { accountRoutes } from '../http/accounts/index.ts';
import { adminRoutes } from '../http/admin/index.ts';
import { clientConfigRoutes } from '../http/documents/client-config.ts';
import { discoveryRoutes } from '../http/documents/discovery.ts';
import { healthRoutes } from '../http/documents/health.ts';
import { udpAnnounceRoutes } from '../http/documents/udp-announce.ts';
import { federationRoutes } from '../http/federation/index.ts';
import { mediaRoutes } from '../http/media/index.ts';
import { messageRoutes } from '../http/messages/index.ts';
import { peopleRoutes } from '../http/people/index.ts';
import { roomRoutes } from '../http/rooms/index.ts';
import type { Route } from '../http/route.ts';
import { routeOrder } from '../http/route-order.ts';
import { walletRoutes } from '../http/wallet/index.ts';
import type { ServerIdentity } from '../identity.ts';
import { createLinkPreviews, linkPreviewRoutes } from '../link-preview/index.ts';
import type { OAuthService } from '../oauth/index.ts';
import type { Services } from '../services.ts';
import type { UdpFleet } from '../udp-fleet.ts';
import type { Condition } from './condition.ts';

interface RouteNeeds {
  readonly services: Services;
  readonly identity: ServerIdentity;
  readonly fleet: UdpFleet;
  readonly cluster: ClusterManager;
  readonly administration: Administration;
  readonly http: HttpClient;
  readonly condition: Condition;
  readonly oauth: Pick<OAuthService, 'routes'>;
}

export function homeserverRoutes({
  services,
  identity,
  fleet,
  cluster,
  administration,
  http,
  oauth,
  condition,
}: RouteNeeds): Route[] {
  return routeOrder({
    discovery: discoveryRoutes(services, identity),
    udpAnnounce: udpAnnounceRoutes(services, fleet),
    oauth: oauth.routes,
    health: healthRoutes(services, condition),
    clientConfig: clientConfigRoutes(services, fleet, cluster),
    accounts: accountRoutes(services),
    accountEnd: accountEndRoutes(services),
    people: peopleRoutes(services),
    messages: messageRoutes(services),
    rooms: roomRoutes(services),
    media: mediaRoutes(services),
    wallet: walletRoutes(services),
    linkPreview: linkPreviewRoutes(
      services,
      createLinkPreviews({ ...services, http, productUrl: services.cfg.inviteBase }),
    ),
    federation: federationRoutes(services),
    cluster: clusterRoutes(cluster),
    admin: adminRoutes(administration),
  });
}
