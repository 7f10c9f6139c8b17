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

/** What the homeserver has opened before its ports. Each area names what it uses. */
export interface Home extends Services, Drive {
  readonly identity: ServerIdentity;
  /** Sends requests to addresses that strangers have named. Private ones are refused. */
  readonly http: HttpClient;
  /** The folder that holds the data. */
  readonly folder: string;
  /** The administrators' saved settings. */
  readonly settings: AdminSettings;
  readonly cluster: ClusterManager;
  readonly fleet: UdpFleet;
  readonly live: LiveSockets;
  readonly hub: ClientHub;
  readonly calls: Calls;
  /** The road over dead-drop nodes to other homeservers. Null while it is switched off. */
  readonly ddfed: DeaddropFed | null;
  /** Answers a request of another homeserver that came over dead-drop nodes, once the ports are open. */
  readonly take: Handler['take'];
  readonly selfUpdate: SelfUpdate;
  readonly condition: Condition;
  /** True in the headless homeserver, which updates itself and runs the bots. */
  readonly standalone: boolean;
}

/** An area: its routes, jobs and WebSocket paths, and what it does when the server starts and ends. */
export type Area = Part<RouteRequest, Access>;
