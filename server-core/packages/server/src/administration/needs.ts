/** What the administration uses of the rest of the homeserver. */

import type { Backups } from '../backups/index.ts';
import type { UdpFleet } from '../calls/index.ts';
import type { ClusterManager } from '../cluster/index.ts';
import type { ColdTier } from '../cold-tier/index.ts';
import type { DeaddropFed } from '../deaddrop-fed/index.ts';
import type { SelfUpdate } from '../self-update/area.ts';
import type { Services } from '../services.ts';
import type { AdminSettings } from './settings.ts';

export interface AdministrationNeeds
  extends Pick<
    Services,
    'cfg' | 'rules' | 'store' | 'storage' | 'live' | 'pushWake' | 'pruning' | 'version' | 'now'
  > {
  readonly settings: AdminSettings;
  readonly cluster: Pick<ClusterManager, 'status'>;
  readonly fleet: UdpFleet;
  readonly ddfed: Pick<DeaddropFed, 'seeds' | 'nodes'> | null;
  /** The IPv4 addresses of a name. */
  readonly resolve4: (name: string) => Promise<string[]>;
  readonly selfUpdate: SelfUpdate;
  readonly coldTier: ColdTier;
  readonly backups: Pick<Backups, 'run' | 'state'>;
  /** True when no desktop application runs this server. */
  readonly standalone: boolean;
}
