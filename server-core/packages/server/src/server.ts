/** Builds a homeserver and opens it to the network. */
import type { Server } from 'node:http';
import { isDeepStrictEqual } from 'node:util';
import { isMain } from '@tarvesk/platform';
import { endParts, openService, quietLog, readTls, readVersion, type Service } from '@tarvesk/service';
import type { AdminCfg } from './administration/index.ts';
import type { Calls } from './calls/index.ts';
import type { ClusterManager } from './cluster/index.ts';
import { type Config, USUAL_PORTS } from './config/index.ts';
import type { DeaddropFed } from './deaddrop-fed/index.ts';
import { createHandler } from './http/handler.ts';
import type { ServerIdentity } from './identity.ts';
import type { ClientHub } from './realtime/client-hub.ts';
import { homeserverAreas } from './runtime/areas.ts';
import type { Area, Home } from './runtime/home.ts';
import { openHome } from './runtime/open-home.ts';
import { mergeConfig, type Overrides, portList } from './runtime/settings.ts';
import { startLine } from './runtime/start-line.ts';
import type { Services } from './services.ts';
import type { StorageManager } from './storage/index.ts';
import type { Store } from './store/index.ts';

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
  /** The call relays of this process; null where they don't run. */
  readonly relay: Calls['own']['relay'];
  readonly rendezvous: Calls['own']['rendezvous'];
  readonly wss: ClientHub['wss'];
  readonly coldTier: Home['coldTier'];
  readonly backups: Home['backups'];
  readonly deliver: Services['delivery']['deliver'];
  readonly drainOutbox: Services['federation']['drainOutbox'];
  readonly drainScheduled: Services['scheduled']['drainScheduled'];
  /** Removes what has outlived its time, in short steps; resolves with what went. */
  readonly pruneAll: Services['pruning']['pruneAll'];
  /** Ends the accounts whose time has come. */
  readonly runAccountDeletions: Services['accountEnd']['runAccountDeletions'];
  /** Ends one account at once, as an administrator does; refuses for the last of these. */
  performAccountDeletion(userId: string): ReturnType<Services['accountEnd']['deleteNow']>;
  /** One pass over everybody's digital legacy. */
  readonly runLegacy: Services['legacy']['runLegacy'];
  closeAll(): void;
  /** Answers a post of another homeserver that came by another road, through the same checks. */
  readonly take: Service['take'];
  /** Resolves when everything is closed and the last request has been answered. */
  readonly closed: Promise<void>;
}

const REASONS: Readonly<Record<string, string>> = {
  EADDRINUSE: 'занят',
  EACCES: 'нужны права на порты ниже 1024',
};

/** Completes once the ports are open; fails, with nothing left open, when the server cannot be built. */
export async function createServer(overrides: Overrides = {}): Promise<HomeserverHandle> {
  const cfg = mergeConfig(overrides);
  const version = readVersion();
  const { domain, tlsCert, tlsKey, tlsPorts } = cfg;
  const now = overrides.now ?? Date.now;
  const print = quietLog(overrides.log ?? console.log, now);
  const log = (line: string) => print(`[homeserver ${domain}] ${line}`);
  const standalone = overrides.__standalone === true;

  // Packets may come while later areas still start.
  const running = Promise.withResolvers<Service>();
  const take: Service['take'] = async (packet) => (await running.promise).take(packet);

  const parts: Area[] = [{ start: running.resolve }];
  let home: Home;
  try {
    home = openHome({ cfg, version, standalone, take, now, log, print }, parts);
    parts.push(...homeserverAreas(home));
  } catch (error) {
    await endParts(parts, log);
    throw error;
  }

  const tls = tlsCert && tlsKey ? readTls(tlsCert, tlsKey, log) : null;
  const service = await openService({
    parts,
    handler: (routes) => createHandler(home, routes),
    ports: portList(cfg, overrides),
    tls: tls && { ...tls, ports: tlsPorts },
    proxies: cfg.trustedProxies,
    log,
    skipped(port, { code = '', message }) {
      const reason = REASONS[code];
      // Of the usual ports most are taken or need more rights; one that the operator chose is missed.
      if (!reason) log(`порт :${port} пропущен: ${code || message}`);
      else if (!USUAL_PORTS.includes(port) || !isDeepStrictEqual(cfg.ports, USUAL_PORTS)) {
        log(`⚠ порт :${port} из настройки «ports» (TARVESK_PORTS) не открыт: ${reason}`);
      }
    },
  });
  const { servers, boundPorts, closeAll, closed } = service;
  if (boundPorts.length > 0 || service.ports.length === 0) {
    print(`[homeserver ${domain} v${version}] ${startLine(cfg, version, boundPorts, tls !== null)}`);
  }

  return {
    server: servers.get(cfg.port) ?? servers.values().next().value,
    servers: [...servers.values()],
    boundPorts,
    port: cfg.port,
    domain,
    version,
    cfg,
    adminCfg: home.settings.adminCfg,
    store: home.store,
    storage: home.storage,
    serverIdentity: home.identity,
    cluster: home.cluster,
    ddfed: home.ddfed,
    // Their ports may become free later.
    get relay() {
      return home.calls.own.relay;
    },
    get rendezvous() {
      return home.calls.own.rendezvous;
    },
    wss: home.hub.wss,
    coldTier: home.coldTier,
    backups: home.backups,
    deliver: home.delivery.deliver,
    drainOutbox: home.federation.drainOutbox,
    drainScheduled: home.scheduled.drainScheduled,
    pruneAll: home.pruning.pruneAll,
    runAccountDeletions: home.accountEnd.runAccountDeletions,
    performAccountDeletion: (userId) => home.accountEnd.deleteNow(userId, ''),
    runLegacy: home.legacy.runLegacy,
    take,
    closeAll,
    closed,
  };
}

// Not awaited: the entry imports this module.
if (isMain(import.meta.url)) void import(new URL('main.js', import.meta.url).href);
