/** What the administration uses of the rest of the homeserver. */

import type { Backups } from '../backups/index.ts';
import type { ClusterManager } from '../cluster/index.ts';
import type { DeaddropFed } from '../deaddrop-fed/index.ts';
import type { Home } from '../runtime/home.ts';
import type { Services } from '../services.ts';

export interface AdministrationNeeds
  extends Pick<
      Services,
      'cfg' | 'rules' | 'store' | 'storage' | 'live' | 'pushWake' | 'pruning' | 'version' | 'now'
    >,
    Pick<Home, 'settings' | 'fleet' | 'selfUpdate' | 'coldTier' | 'standalone'> {
  readonly cluster: Pick<ClusterManager, 'status'>;
  readonly ddfed: Pick<DeaddropFed, 'seeds' | 'nodes'> | null;
  /** The IPv4 addresses of a name. */
  readonly resolve4: (name: string) => Promise<string[]>;
  readonly backups: Pick<Backups, 'run' | 'state'>;
}
