/** What an area of the homeserver is given, and what it returns. */
import type { HttpClient } from '@tarvesk/platform';
import type { Handler, Part } from '@tarvesk/service';
import type { AdminSettings } from '../administration/index.ts';
import type { Calls, UdpFleet } from '../calls/index.ts';
import type { ClusterManager } from '../cluster/index.ts';
import type { DeaddropFed } from '../deaddrop-fed/index.ts';
import type { Access, RouteRequest } from '../http/route.ts';
import type { ServerIdentity } from '../identity.ts';
import type { ClientHub } from '../realtime/client-hub.ts';
import type { LiveSockets } from '../realtime/live.ts';
import type { SelfUpdate } from '../self-update/area.ts';
import type { Services } from '../services.ts';
import type { Condition } from './condition.ts';
import type { Drive } from './drive.ts';

/** Everything that stands before the ports open. Each area names what it takes of it. */
export interface Home extends Services, Drive {
  readonly identity: ServerIdentity;
  /** For addresses that strangers name: it refuses private ones. */
  readonly http: HttpClient;
  /** Where the data is. */
  readonly folder: string;
  /** The administrators' saved settings. */
  readonly settings: AdminSettings;
  readonly cluster: ClusterManager;
  readonly fleet: UdpFleet;
  readonly live: LiveSockets;
  readonly hub: ClientHub;
  readonly calls: Calls;
  /** The second road to other homeservers; null while it is switched off. */
  readonly ddfed: DeaddropFed | null;
  /** Answers a post of another homeserver that came by another road, once the ports are open. */
  readonly take: Handler['take'];
  readonly selfUpdate: SelfUpdate;
  readonly condition: Condition;
  /** This process is the headless homeserver: nobody else updates it or runs its bots. */
  readonly standalone: boolean;
}

/** Routes, jobs, WebSocket paths, and what the area does once the ports are open and when the server ends. */
export type Area = Part<RouteRequest, Access>;
