/** Reads the operator's list of nodes, and finds out which of them this one is. */
import { isIPv6 } from 'node:net';
import type { ClusterConfig } from '../config/index.ts';

export interface ClusterNode {
  /** The node's address, or its host name when the line gives no address. */
  readonly host: string;
  readonly ip: string;
  readonly fqdn: string;
  /** The country code: two capital letters, or empty. */
  readonly cc: string;
  readonly port: number;
}

const IPV4 = /^\d{1,3}(\.\d{1,3}){3}$/;
const IPV6 = /^(?=.*:)[\da-f:]+$/i;
/** Matches an address in brackets or a text without colons, and an optional port. */
const HOST_AND_PORT = /^(\[[^\]]*\]|[^:/]+)(?::(\d+))?$/;

/** Reads a line of the list: an address, a country code and a host name in any order, with blanks between them. */
export function parseNodeLine(line: string, defaultPort: number): ClusterNode | null {
  let [ip, fqdn, cc, port] = ['', '', '', defaultPort];
  for (const token of line.split(/\s+/)) {
    if (/^[a-z]{2}$/i.test(token)) {
      cc = token.toUpperCase();
      continue;
    }
    const rest = token.replace(/^https?:\/\//i, '').replace(/\/+$/, '');
    const [, named = rest, digits] = HOST_AND_PORT.exec(rest) ?? [];
    const host = named.replace(/^\[|\]$/g, '');
    if (IPV4.test(host) || IPV6.test(host)) ip = host;
    else if (/[a-z]/i.test(host) && host.includes('.')) fqdn = host.toLowerCase();
    else continue;
    if (digits) port = Number(digits);
  }
  const host = ip || fqdn;
  return host ? { host, ip, fqdn, cc, port } : null;
}

/** What people call a node: the first part of its host name, in capitals. */
export const nodeLabel = (fqdn: string): string => fqdn.split('.')[0]?.toUpperCase() ?? '';

export interface Topology {
  readonly domain: string;
  readonly port: number;
  readonly nodes: readonly ClusterNode[];
  /** This node's address. Empty when it is neither set nor found among the machine's addresses. */
  readonly selfIp: string;
  /** The ids of all nodes. Every node gets the same list from the same settings. */
  readonly ids: readonly string[];
  nodeOf(id: string): ClusterNode | undefined;
  urlOf(id: string): string;
}

export function clusterTopology(
  cfg: ClusterConfig,
  primaryDomain: string,
  machineAddresses: () => readonly string[],
): Topology {
  const { port } = cfg;
  const nodes = cfg.nodes
    .map((line) => parseNodeLine(String(line), port))
    .filter((node): node is ClusterNode => node !== null);
  const hosts = nodes.map(({ host }) => host);
  const selfIp = ownAddress(cfg.selfIp, hosts, machineAddresses);
  const nodeOf = (id: string) => nodes.findLast(({ host }) => host === id);
  return {
    domain: (cfg.domain || primaryDomain || 'localhost').trim().toLowerCase(),
    port,
    nodes,
    selfIp,
    ids: [...new Set([...hosts, selfIp].filter(Boolean))].sort(),
    nodeOf,
    urlOf: (id) => `https://${isIPv6(id) ? `[${id}]` : id}:${nodeOf(id)?.port ?? port}`,
  };
}

function ownAddress(
  configured: string | undefined,
  hosts: readonly string[],
  machineAddresses: () => readonly string[],
): string {
  const set = (configured ?? '').trim();
  if (set) return set;
  const own = new Set(machineAddresses());
  return hosts.find((host) => own.has(host)) ?? '';
}
