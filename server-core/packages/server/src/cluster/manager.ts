/** Watches the nodes of a cluster: their keys, their health, their journals, and the domain's DNS addresses. */
import { randomInt } from 'node:crypto';
import { networkInterfaces } from 'node:os';
import { every } from '@tarvesk/basics';
import { bytesToHex } from '@tarvesk/crypto/bytes';
import type { HttpClient } from '@tarvesk/platform';
import type { Config } from '../config/index.ts';
import type { ServerIdentity } from '../identity.ts';
import { createNodeDialer } from './dialer.ts';
import { createFailover } from './failover.ts';
import { clusterTopology, nodeLabel, type Topology } from './nodes.ts';
import { createReplicationNode } from './replicator.ts';
import { makeHttpTransport } from './transport.ts';
import { createWatch } from './watch.ts';

const TICK_MS = 15_000;
/** The DNS addresses are looked at in every fourth round. */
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

export function createClusterManager(needs: ClusterNeeds) {
  const topology = clusterTopology(needs.cfg.cluster, needs.domain, machineAddresses);
  return needs.cfg.cluster.enabled ? runningCluster(needs, topology) : noCluster(needs, topology);
}

export type ClusterManager = ReturnType<typeof createClusterManager>;

function noCluster({ cfg, serverIdentity }: ClusterNeeds, { domain }: Topology) {
  return {
    enabled: false as const,
    replicator: undefined,
    status: () => ({
      enabled: false as const,
      domain,
      self: { ip: cfg.cluster.selfIp, pub: serverIdentity.edPubHex },
    }),
    clientNodes: () => [],
    handleNodeMessage: () => ({ ok: false as const, error: 'cluster off' }),
    tick: async () => {},
    stop() {},
  };
}

function runningCluster(
  { cfg, serverIdentity, http, now = Date.now, log }: ClusterNeeds,
  topology: Topology,
) {
  const { domain, ids, selfIp, nodeOf } = topology;
  const { region, dns, rf } = cfg.cluster;
  const ownId = selfIp || domain;
  const dial = createNodeDialer(http, domain);
  const watch = createWatch({ topology, dial, now, log });
  const { peers, isAlive, downMs } = watch;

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
    // A new entry is copied to the first other node that is alive. A silent node would keep the writer waiting.
    nearest: (id, all) => all.find((other) => other !== id && isAlive(other)),
    now,
  });
  const failover = createFailover({ dns, domain, ids, http, now, log });

  /**
   * The node that changes the DNS addresses: the first live one in the list. Each node works this out for itself. If
   * two nodes act for a while, both make the same changes.
   */
  const actingNode = (): string => ids.find(isAlive) ?? selfIp;
  const isActing = (): boolean => failover.configured && selfIp !== '' && actingNode() === selfIp;

  let ticks = 0;
  async function look(): Promise<void> {
    await watch.look();
    const alive = [...peers.keys()].filter(isAlive);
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
    enabled: true as const,
    replicator,
    /** Looks at the other nodes now. Otherwise that happens every 15 seconds. */
    tick: job.run,
    stop: job.stop,
    handleNodeMessage: transport.handleIncoming,

    /** The nodes that clients may choose by hand. */
    clientNodes: () => {
      const named = new Map<string, { host: string; cc: string; label: string }>();
      for (const { fqdn, cc } of topology.nodes) {
        if (fqdn && !named.has(fqdn)) named.set(fqdn, { host: fqdn, cc, label: nodeLabel(fqdn) || fqdn });
      }
      return [...named.values()];
    },

    status: () => ({
      enabled: true as const,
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
