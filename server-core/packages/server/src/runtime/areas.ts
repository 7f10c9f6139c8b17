/** The homeserver's areas. A new area is a folder and a line here. They end in reverse order. */
import { accountEndArea } from '../account-end/area.ts';
import { administrationArea } from '../administration/area.ts';
import { botsArea } from '../bots/area.ts';
import { clusterRoutes } from '../cluster/index.ts';
import { deliveryArea } from '../delivery/area.ts';
import { driveArea } from '../drive-directory/area.ts';
import { federationArea } from '../federation/area.ts';
import { accountRoutes } from '../http/accounts/index.ts';
import { clientConfigRoutes } from '../http/documents/client-config.ts';
import { discoveryRoutes } from '../http/documents/discovery.ts';
import { udpAnnounceRoutes } from '../http/documents/udp-announce.ts';
import { mediaRoutes } from '../http/media/index.ts';
import { messageRoutes } from '../http/messages/index.ts';
import { peopleRoutes } from '../http/people/index.ts';
import { walletRoutes } from '../http/wallet/index.ts';
import { legacyArea } from '../legacy/area.ts';
import { linkPreviewArea } from '../link-preview/area.ts';
import { oauthArea } from '../oauth/area.ts';
import { pruningArea } from '../pruning/area.ts';
import { realtimeArea } from '../realtime/area.ts';
import { roomArea } from '../room-ops/area.ts';
import { selfUpdateArea } from '../self-update/area.ts';
import { conditionArea } from './condition.ts';
import { deadDropArea } from './dead-drops.ts';
import { keepingArea } from './drive.ts';
import type { Area, Home } from './home.ts';
import { standaloneArea } from './standalone.ts';

export const homeserverAreas = (home: Home): Area[] => [
  deliveryArea(home),
  federationArea(home),
  deadDropArea(home),
  realtimeArea(home),
  home.calls.area,
  { routes: discoveryRoutes(home, home.identity) },
  { routes: clientConfigRoutes(home, home.fleet, home.cluster, home.drive) },
  { routes: clusterRoutes(home.cluster) },
  { routes: udpAnnounceRoutes(home.fleet) },
  { routes: accountRoutes(home) },
  { routes: peopleRoutes(home) },
  { routes: messageRoutes(home) },
  { routes: mediaRoutes(home) },
  { routes: walletRoutes(home) },
  driveArea(home),
  keepingArea(home),
  roomArea(home),
  pruningArea(home),
  accountEndArea(home),
  legacyArea(home),
  oauthArea(home),
  linkPreviewArea(home),
  administrationArea(home),
  conditionArea(home),
  ...(home.standalone ? [standaloneArea(), botsArea(home), selfUpdateArea(home)] : []),
];
