/** What the cluster offers the rest of the homeserver: several nodes that serve one domain side by side. */
import type { ReplicationNode } from './replicator.ts';

export type NodeVerdict = { ok: true; from: string } | { ok: false; error: string };

/** A node that clients may choose by hand. */
export interface ClientNode {
  host: string;
  cc: string;
  label: string;
}

interface OwnNode {
  ip: string;
  pub: string;
}

interface DnsStatus {
  enabled: boolean;
  configured: boolean;
  provider: string;
  record: string;
  zoneSet: boolean;
  tokenSet: boolean;
  downSeconds: number;
  managedBy: string;
  lastSyncSec: number | null;
  records: readonly string[];
  lastAdded: readonly string[];
  lastRemoved: readonly string[];
  error: string;
}

interface NodeStatus {
  ip: string;
  self: boolean;
  region: string;
  cc: string;
  fqdn: string;
  label: string;
  keyResolved: boolean;
  alive: boolean;
  downSec: number;
  /** Null while the domain's records are not known. */
  inDns: boolean | null;
}

export type ClusterStatus =
  | { enabled: false; domain: string; self: OwnNode }
  | {
      enabled: true;
      domain: string;
      selfIp: string;
      region: string;
      rf: number;
      port: number;
      self: OwnNode;
      manager: string;
      isManager: boolean;
      dns: DnsStatus;
      nodes: readonly NodeStatus[];
      wal: { entries: number; users: number };
    };

export interface ClusterManager {
  readonly enabled: boolean;
  /** Absent while the cluster is off. */
  readonly replicator?: ReplicationNode;
  status(): ClusterStatus;
  clientNodes(): ClientNode[];
  /** Checks and takes a message of another node. */
  handleNodeMessage(rawBody: string): NodeVerdict;
  /** Looks at the other nodes now, as every 15 seconds. */
  tick(): Promise<void>;
  stop(): void;
}
