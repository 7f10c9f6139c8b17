/** Builds a homeserver and opens it to the network; run directly, it is the headless homeserver. */
import { resolve4 } from 'node:dns/promises';
import type { Server } from 'node:http';
import { join } from 'node:path';
import { createHostLookup, createHttpClient, isMain, lockDataFolder } from '@tarvesk/platform';
import { ensureOwnCert } from '@tarvesk/platform/tls-cert';
import {
  type AdminCfg,
  applyAdminSettings,
  createAdministration,
  fillTierSettings,
  fillUdpSettings,
  loadAdminSettings,
  servedDomains,
  udpSettings,
  usableFolders,
} from './administration/index.ts';
import { type ClusterManager, createClusterManager } from './cluster/index.ts';
import type { Config } from './config/index.ts';
import type { DeaddropFed } from './deaddrop-fed/index.ts';
import { createHandler } from './http/handler.ts';
import { loadServerIdentity, type ServerIdentity } from './identity.ts';
import { createOAuth } from './oauth/index.ts';
import type { ClientHub } from './realtime/client-hub.ts';
import { createRules } from './rules.ts';
import { dropPrivateChannelSecrets } from './runtime/channel-secrets.ts';
import { createComponents } from './runtime/components.ts';
import { createCondition } from './runtime/condition.ts';
import { openDeadDrops, receiveAtPort, startDeadDrops } from './runtime/dead-drops.ts';
import { runHeadless } from './runtime/headless.ts';
import { homeserverJobs, startJobs } from './runtime/jobs.ts';
import { openListeners, portList, readTls } from './runtime/listeners.ts';
import { quietLog } from './runtime/quiet-log.ts';
import { homeserverRoutes } from './runtime/routes.ts';
import { dataFolder, mediaFolders, mergeConfig, type Overrides, readVersion } from './runtime/settings.ts';
import { createShutdown } from './runtime/shutdown.ts';
import { startLine } from './runtime/start-line.ts';
import type { Services } from './services.ts';
import { StorageManager } from './storage/index.ts';
import { Store } from './store/index.ts';
import { createUdpFleet } from './udp-fleet.ts';

export interface HomeserverHandle {
  /** The listener on `cfg.port`, else the first that bound. */
  readonly server: Server | undefined;
  readonly servers: readonly Server[];
  readonly boundPorts: readonly number[];
  readonly port: number;
  readonly domain: string;
  readonly version: string;
  readonly cfg: Config;
  readonly adminCfg: AdminCfg;
  readonly store: Store;
  readonly storage: StorageManager;
  readonly serverIdentity: ServerIdentity;
  readonly cluster: ClusterManager;
  /** The second road to other homeservers; null while it is switched off. */
  readonly ddfed: DeaddropFed | null;
  readonly wss: ClientHub['wss'];
  readonly deliver: Services['delivery']['deliver'];
  readonly drainOutbox: Services['federation']['drainOutbox'];
  readonly drainScheduled: Services['scheduled']['drainScheduled'];
  /** Removes what has outlived its time, in short steps; resolves with what went. */
  readonly pruneAll: Services['pruning']['pruneAll'];
  /** Ends the accounts whose time has come. */
  readonly runAccountDeletions: Services['accountEnd']['runAccountDeletions'];
  /** One pass over everybody's digital legacy. */
  readonly runLegacy: Services['legacy']['runLegacy'];
  closeAll(): void;
  /** Resolves when everything is closed and the last request has been answered. */
  readonly closed: Promise<void>;
}

/**
 * Where stealth listeners of this process look for their pair, unless the operator has named a folder. The first
 * homeserver of a process provides it, and takes it back when it closes.
 */
function useOwnTlsPair(folder: string): () => void {
  const made = process.env.TARVESK_TLS_DIR ? null : ensureOwnCert(folder);
  if (!made) return () => {};
  process.env.TARVESK_TLS_DIR = made;
  return () => {
    if (process.env.TARVESK_TLS_DIR === made) delete process.env.TARVESK_TLS_DIR;
  };
}

/** Completes once the ports are open; fails, with nothing left open, when the server cannot be built. */
export async function createServer(overrides: Overrides = {}): Promise<HomeserverHandle> {
  const cfg = mergeConfig(overrides);
  const version = readVersion();
  const { domain } = cfg;
  const now = overrides.now ?? Date.now;
  const print = quietLog(overrides.log ?? console.log, now);
  const log = (line: string) => print(`[homeserver ${domain}] ${line}`);
  const folder = dataFolder(cfg);

  const unlock = lockDataFolder(folder, !cfg.storePath);
  const opened: (() => void)[] = [unlock];
  try {
    const store = new Store(cfg.storePath, { now, log: print });
    opened.push(() => store.close());
    const admin = loadAdminSettings(store, log);
    applyAdminSettings(cfg, admin.adminCfg, log);
    fillUdpSettings(admin, log);
    fillTierSettings(admin.adminCfg);
    const rules = createRules(cfg, servedDomains(cfg, admin.adminCfg.domains), store);
    const stranger = store.someAccount();
    if (stranger !== null && !rules.isLocal(stranger))
      log(`⚠ в базе аккаунты другого домена (${stranger}): войти на ${domain} они не смогут`);
    const fleet = createUdpFleet({
      domain,
      settings: () => udpSettings(admin.adminCfg),
      lookup: createHostLookup(),
      now,
    });
    void fleet.udpAutoHost();
    const storage = new StorageManager({
      paths: mediaFolders(cfg, usableFolders(admin.adminCfg.storagePaths, log)),
      maxBytes: cfg.storageMaxBytes,
      now,
    });
    opened.push(() => storage.close());
    const releaseTlsPair = useOwnTlsPair(join(folder, 'tls'));
    opened.push(releaseTlsPair);
    const identity = loadServerIdentity(join(folder, 'server-identity.json'));
    dropPrivateChannelSecrets(store, print);

    const http = createHttpClient({ allowPrivate: cfg.federationAllowPrivate === true });
    opened.push(() => http.close());
    const cluster = createClusterManager({ cfg, serverIdentity: identity, domain, http, now, log: print });
    opened.push(cluster.stop);
    let ddfed: DeaddropFed | null = null;
    const deadDrops = () => ddfed;
    const components = createComponents({
      ...{ cfg, rules, store, storage, identity, http, version, now, log },
      deadDrops,
    });
    const { services, hub, relay } = components;
    ddfed = openDeadDrops({
      services,
      identity,
      folder,
      http,
      print,
      receive: receiveAtPort(services, http),
    });
    const oauth = createOAuth({
      ...services,
      keyFile: join(folder, 'oauth-keys.json'),
      log: (line) => log(`oauth: ${line}`),
    });
    const administration = createAdministration({
      ...services,
      settings: admin,
      cluster,
      fleet,
      resolve4,
      standalone: overrides.__standalone === true,
    });
    const condition = createCondition({ folder, store, tlsCert: cfg.tlsCert, now, log });
    const jobs = startJobs(homeserverJobs({ ...components, oauth, condition }), log);
    opened.push(jobs.stop);
    if (store.outboxEnd() > 0) void services.federation.drainOutbox();

    const tls = readTls(cfg, log);
    const listeners = await openListeners({
      ports: portList(cfg, overrides),
      cfg,
      tls,
      handler: createHandler(
        services,
        homeserverRoutes({ services, identity, fleet, cluster, administration, http, oauth, condition }),
      ),
      upgrade: hub.handleUpgrade,
      log,
    });
    const { servers, boundPorts, primary } = listeners;
    const stopDeadDrops = ddfed ? startDeadDrops(ddfed, { services, identity, http }) : () => {};
    print(`[homeserver ${domain} v${version}] ${startLine(cfg, version, boundPorts, tls !== null)}`);

    return {
      ...createShutdown({
        servers,
        jobs,
        hubs: [hub, relay, { close: cluster.stop }, { close: stopDeadDrops }],
        http,
        services,
        release: [releaseTlsPair, unlock],
        log,
      }),
      server: primary,
      servers,
      boundPorts,
      port: cfg.port,
      domain,
      version,
      cfg,
      adminCfg: admin.adminCfg,
      store,
      storage,
      serverIdentity: identity,
      cluster,
      ddfed,
      wss: hub.wss,
      deliver: services.delivery.deliver,
      drainOutbox: services.federation.drainOutbox,
      drainScheduled: services.scheduled.drainScheduled,
      pruneAll: services.pruning.pruneAll,
      runAccountDeletions: services.accountEnd.runAccountDeletions,
      runLegacy: services.legacy.runLegacy,
    };
  } catch (error) {
    for (const close of opened.reverse()) close();
    throw error;
  }
}

if (isMain(import.meta.url)) await runHeadless(createServer);
