/** The homeserver as one object: opens its home, its areas and its ports, and ends them in order. */
import { isDeepStrictEqual } from 'node:util';
import { isMain } from '@tarvesk/platform';
import { endParts, openService, quietLog, readTls, readVersion, type Service } from '@tarvesk/service';
import { USUAL_PORTS } from './config/index.ts';
import { createHandler } from './http/handler.ts';
import { homeserverAreas } from './runtime/areas.ts';
import type { Area, Home } from './runtime/home.ts';
import { openHome } from './runtime/open-home.ts';
import { mergeConfig, type Overrides, portList } from './runtime/settings.ts';
import { startLine } from './runtime/start-line.ts';

const REASONS: Readonly<Record<string, string>> = {
  EADDRINUSE: 'занят',
  EACCES: 'нужны права на порты ниже 1024',
};

/** Starts a homeserver, and resolves once its ports are open. If it can't start, nothing is left open. */
export async function createServer(overrides: Overrides = {}) {
  const cfg = mergeConfig(overrides);
  const version = readVersion();
  const { domain, tlsCert, tlsKey, tlsPorts } = cfg;
  const now = overrides.now ?? Date.now;
  const print = quietLog(overrides.log ?? console.log, now);
  const log = (line: string) => print(`[homeserver ${domain}] ${line}`);
  const standalone = overrides.__standalone === true;

  // Packets from dead-drop nodes may come while some areas are still starting. They wait until all run.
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
    log,
    skipped(port, { code = '', message }) {
      const reason = REASONS[code];
      // Most of the usual ports are taken or need more rights, so the log only names ports that the operator chose.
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
    /** The listener on `cfg.port`, or the first one that could be opened. */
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
    /** The road over dead-drop nodes to other homeservers. Null while it is switched off. */
    ddfed: home.ddfed,
    /** The call relays of this process. Null where they don't run: their ports may become free later. */
    get relay() {
      return home.calls.own.relay;
    },
    get rendezvous() {
      return home.calls.own.rendezvous;
    },
    sockets: home.hub.sockets,
    condition: home.condition,
    coldTier: home.coldTier,
    backups: home.backups,
    deliver: home.delivery.deliver,
    drainOutbox: home.federation.drainOutbox,
    drainScheduled: home.scheduled.drainScheduled,
    /** Removes messages and files that have outlived their time, in short steps. Resolves with the counts. */
    pruneAll: home.pruning.pruneAll,
    /** Ends the accounts whose grace period is over. */
    runAccountDeletions: home.accountEnd.runAccountDeletions,
    /** Ends one account at once, as an administrator does. Refuses for the last administrator. */
    performAccountDeletion: (userId: string) => home.accountEnd.deleteNow(userId),
    /** One pass over everybody's digital legacy. */
    runLegacy: home.legacy.runLegacy,
    /**
     * Answers a request of another homeserver that came over dead-drop nodes. It passes the same checks as any other.
     */
    take,
    closeAll,
    /** Resolves when everything is closed and the last request has been answered. */
    closed,
  };
}

export type HomeserverHandle = Awaited<ReturnType<typeof createServer>>;

// The import isn't awaited, since `main.js` itself imports this module.
if (isMain(import.meta.url)) void import(new URL('main.js', import.meta.url).href);
