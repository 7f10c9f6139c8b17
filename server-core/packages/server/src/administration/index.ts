/** What administrators see of their server and can change in it. */
import { RETENTION_NAMES } from '../retention.ts';
import { createAdministrators } from './administrators.ts';
import { createClusterSettings } from './cluster.ts';
import { createDomains } from './domains.ts';
import type { AdministrationNeeds } from './needs.ts';
import { createStorageAdministration } from './storage.ts';
import { createTier } from './tier.ts';
import { createUdpAdministration } from './udp.ts';
import { createUpdates } from './updates.ts';

export { namedAdmins } from './named-admins.ts';
export * from './settings.ts';
export { requireFolder, usableFolders } from './storage.ts';

export function createAdministration(needs: AdministrationNeeds) {
  const { cluster, ddfed, live, now, rules, store, version } = needs;
  const startedAt = now();
  const clusterSettings = createClusterSettings(needs);
  const storage = createStorageAdministration(needs);
  const tier = createTier(needs);
  const udp = createUdpAdministration(needs);
  const updates = createUpdates(needs);

  return {
    administrators: createAdministrators(needs),
    backups: needs.backups,
    clusterSettings,
    domains: createDomains(needs),
    storage,
    tier,
    udp,
    updates,

    deletions: (limit: number, before: number) => store.delLog(limit, { before }),

    info: () => ({
      domain: rules.domain,
      version,
      startedAt,
      uptimeSec: Math.floor((now() - startedAt) / 1000),
      node: process.version,
      platform: `${process.platform}/${process.arch}`,
      accounts: store.countAccounts(),
      rooms: store.countRooms(),
      online: live.countOnline(),
      ...storage.view(),
      retentions: RETENTION_NAMES,
      update: updates.view(),
      tier: tier.state(),
      cluster: cluster.status(),
      domains: rules.domains,
      clusterConfig: clusterSettings.view(),
      udp: udp.view(),
      /** Null while the server uses no dead-drop nodes. */
      deaddrop: ddfed && {
        seeds: ddfed.seeds,
        nodes: ddfed.nodes.length,
        bridges: ddfed.nodes.filter(({ bridge }) => bridge).length,
        unconfirmed: store.countPlaced(),
      },
    }),
  };
}

export type Administration = ReturnType<typeof createAdministration>;
