/** Watches over the nodes of a cluster: their keys, their health, their journals and the domain's addresses. */
import { randomInt } from 'node:crypto';
import { networkInterfaces } from 'node:os';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import { errorMessage, every, type HttpClient } from '@tarvesk/platform';
import { asText, DISCOVERY_PATH, fieldsOf, parseJson } from '@tarvesk/wire';
import type { Config } from '../config/index.ts';
import type { ServerIdentity } from '../identity.ts';
import { createNodeDialer } from './dialer.ts';
import { createFailover } from './failover.ts';
import { clusterTopology, nodeLabel, type Topology } from './nodes.ts';
import { createReplicationNode } from './replicator.ts';
import { makeHttpTransport, type Peer } from './transport.ts';
import type { ClientNode, ClusterManager } from './types.ts';

const TICK_MS = 15_000;
const KEY_MS = 5000;
const HEALTH_MS = 4000;
/** The provider is asked at every fourth look at the nodes. */
const DNS_EVERY = 4;

interface ClusterNeeds {
  readonly cfg: Pick<Config, 'cluster'>;
  readonly serverIdentity: Pick<ServerIdentity, 'edPriv' | 'edPubHex'>;
  readonly domain: string;
  readonly http: HttpClient;
  readonly now?: () => number;
  readonly log: (line: string) => void;
}

function machineAddresses(): string[] {
  try {
    const all = Object.values(networkInterfaces()).flatMap((addresses = []) => addresses);
    return all.filter(({ internal }) => !internal).map(({ address }) => address);
  } catch {
    return [];
  }
}

export function createClusterManager(needs: ClusterNeeds): ClusterManager {
  const topology = clusterTopology(needs.cfg.cluster, needs.domain, machineAddresses);
  return needs.cfg.cluster.enabled ? runningCluster(needs, topology) : noCluster(needs, topology);
}

function noCluster({ cfg, serverIdentity }: ClusterNeeds, { domain }: Topology): ClusterManager {
  return {
    enabled: false,
    status: () => ({
      enabled: false,
      domain,
      self: { ip: cfg.cluster.selfIp || '', pub: serverIdentity.edPubHex },
    }),
    clientNodes: () => [],
    handleNodeMessage: () => ({ ok: false, error: 'cluster off' }),
    tick: async () => {},
    stop() {},
  };
}

function runningCluster(
  { cfg, serverIdentity, http, now = Date.now, log }: ClusterNeeds,
  topology: Topology,
): ClusterManager {
  const { domain, ids, selfIp, nodeOf } = topology;
  const { region = '', dns = {} } = cfg.cluster;
  const rf = Number(cfg.cluster.rf) || 2;
  const ownId = selfIp || domain;
  const peerIds = ids.filter((id) => id !== selfIp);
  const peers = new Map(
    peerIds.map((id): [string, Peer] => [id, { url: topology.urlOf(id), pub: '', servername: domain }]),
  );
  const health = new Map<string, { alive: boolean; downSince: number }>();

  const dial = createNodeDialer(http);
  const transport = makeHttpTransport({
    selfId: ownId,
    privHex: bytesToHex(serverIdentity.edPriv),
    peers,
    dial,
    now,
  });
  const regionOf = (id: string): string => (id === selfIp ? region : '');
  const replicator = createReplicationNode({
    id: ownId,
    nodes: ids,
    transport,
    rf,
    nearest(id, all) {
      const peersOfId = all.filter((other) => other !== id);
      const living = peersOfId.filter(isAlive);
      // A copy left with a dead node is none, and the write would wait for it.
      const others = living.length > 0 ? living : peersOfId;
      return others.find((other) => regionOf(other) && regionOf(other) === regionOf(id)) ?? others[0];
    },
    now,
  });
  const failover = createFailover({ dns, domain, ids, http, now, log });

  const isAlive = (id: string): boolean => id === selfIp || health.get(id)?.alive === true;
  const downMs = (id: string): number => {
    const seen = health.get(id);
    return id === selfIp || !seen || seen.alive ? 0 : now() - seen.downSince;
  };
  /** Every node works this out for itself. While their views differ, two may act; what they do comes to the same. */
  const actingNode = (): string => ids.find(isAlive) ?? selfIp;
  const isActing = (): boolean => failover.configured && selfIp !== '' && actingNode() === selfIp;

  async function learnKey(id: string, peer: Peer): Promise<void> {
    if (peer.pub) return;
    const reply = await dial(peer, DISCOVERY_PATH, { timeoutMs: KEY_MS }).catch(() => null);
    const key = asText(fieldsOf(fieldsOf(parseJson(reply?.body ?? '')).keys).ed);
    if (!/^[\da-f]{64}$/i.test(key)) return;
    peer.pub = key;
    log(`[cluster] ключ соседа резолвнут: ${id}`);
  }

  async function checkHealth(id: string, peer: Peer): Promise<void> {
    let problem = '';
    try {
      const { status } = await dial(peer, '/health', { timeoutMs: HEALTH_MS });
      if (status < 200 || status >= 500) problem = `HTTP ${status}`;
    } catch (error) {
      problem = errorMessage(error);
    }
    const alive = problem === '';
    const before = health.get(id);
    if (alive !== (before?.alive ?? true))
      log(alive ? `[cluster] нода ${id} снова отвечает` : `[cluster] ⚠ нода ${id} не отвечает: ${problem}`);
    health.set(id, { alive, downSince: before && !before.alive ? before.downSince : now() });
  }

  let ticks = 0;
  async function look(): Promise<void> {
    // All at once: one that doesn't answer must not make what is known of the others old.
    await Promise.all([...peers].map(([id, peer]) => learnKey(id, peer)));
    await Promise.all([...peers].map(([id, peer]) => checkHealth(id, peer)));
    const alive = peerIds.filter(isAlive);
    const chosen = alive.length > 0 ? alive[randomInt(alive.length)] : undefined;
    if (chosen) replicator.antiEntropy(chosen);
    if (ticks++ % DNS_EVERY === 0 && isActing()) await failover.reconcile(downMs);
  }

  if (!selfIp) {
    log(
      '[cluster] ⚠ не удалось определить свой IP (укажите cluster.selfIp) — DNS-менеджмент/владение могут работать неточно',
    );
  }
  const job = every('[cluster]', TICK_MS, look, { log });
  void job.run();
  log(
    `[cluster] включён: домен=${domain} self=${selfIp || '?'} ноды=[${ids}] rf=${rf}${failover.configured ? ' +DNS(cloudflare)' : ''}`,
  );

  return {
    enabled: true,
    replicator,
    tick: job.run,
    stop: job.stop,
    handleNodeMessage: transport.handleIncoming,

    clientNodes: () => {
      const named = new Map<string, ClientNode>();
      for (const { fqdn, cc } of topology.nodes) {
        if (fqdn && !named.has(fqdn)) named.set(fqdn, { host: fqdn, cc, label: nodeLabel(fqdn) || fqdn });
      }
      return [...named.values()];
    },

    status: () => ({
      enabled: true,
      domain,
      selfIp,
      region,
      rf,
      port: topology.port,
      self: { ip: selfIp, pub: serverIdentity.edPubHex },
      manager: actingNode(),
      isManager: isActing(),
      dns: failover.status(actingNode()),
      nodes: ids.map((id) => {
        const { cc = '', fqdn = '' } = nodeOf(id) ?? {};
        return {
          ip: id,
          self: id === selfIp,
          region: regionOf(id),
          cc,
          fqdn,
          label: nodeLabel(fqdn),
          keyResolved: id === selfIp || Boolean(peers.get(id)?.pub),
          alive: isAlive(id),
          downSec: Math.floor(downMs(id) / 1000),
          inDns: failover.holds(id),
        };
      }),
      wal: { entries: replicator.wal.entries.size, users: replicator.wal.userSeq.size },
    }),
  };
}
