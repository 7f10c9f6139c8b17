/** The settings of a cluster of homeservers that share one domain. */
import { isFields } from '@tarvesk/wire';
import { blankList, flag, number, type Sources, text } from './sources.ts';

export const DNS_API = 'https://api.cloudflare.com/client/v4';

export interface ClusterDnsConfig {
  enabled: boolean;
  provider: string;
  /** Where the provider's API answers. */
  api: string;
  /** An operator's secret: never logged or shown. */
  token: string;
  zone: string;
  record: string;
  downSeconds: number;
}

export interface ClusterConfig {
  enabled: boolean;
  domain: string;
  /** One line for each node: its address, and optionally a country code and a host name. */
  nodes: string[];
  selfIp: string;
  port: number;
  region: string;
  rf: number;
  nodeId: string;
  /** The older name of `nodes`. */
  peers: string[];
  dns: ClusterDnsConfig;
}

export function clusterConfig({ env, file }: Sources): ClusterConfig {
  const own = isFields(file.cluster) ? file.cluster : {};
  const sources = { env, file: own };
  const peers = env.TARVESK_CLUSTER_PEERS || own.peers;
  return {
    enabled: flag('TARVESK_CLUSTER', false)(sources, 'enabled'),
    domain: text('TARVESK_CLUSTER_DOMAIN')(sources, 'domain').trim().toLowerCase(),
    nodes: blankList(env.TARVESK_CLUSTER_NODES || env.TARVESK_CLUSTER_PEERS || own.nodes || own.peers),
    selfIp: text('TARVESK_CLUSTER_SELF_IP')(sources, 'selfIp').trim(),
    port: number('TARVESK_CLUSTER_PORT', 443)(sources, 'port'),
    region: text('TARVESK_CLUSTER_REGION')(sources, 'region'),
    rf: number('TARVESK_CLUSTER_RF', 2)(sources, 'rf'),
    nodeId: text('TARVESK_CLUSTER_NODE')(sources, 'nodeId'),
    peers: blankList(peers),
    dns: dnsConfig({ env, file: isFields(own.dns) ? own.dns : {} }),
  };
}

const dnsConfig = (sources: Sources): ClusterDnsConfig => ({
  enabled: flag('TARVESK_CLUSTER_DNS', false)(sources, 'enabled'),
  provider: text('TARVESK_CLUSTER_DNS_PROVIDER', 'cloudflare')(sources, 'provider'),
  api: text('TARVESK_CLUSTER_DNS_API', DNS_API)(sources, 'api'),
  token: text('TARVESK_CLUSTER_DNS_TOKEN')(sources, 'token'),
  zone: text('TARVESK_CLUSTER_DNS_ZONE')(sources, 'zone'),
  record: text('TARVESK_CLUSTER_DNS_RECORD')(sources, 'record'),
  downSeconds: number('TARVESK_CLUSTER_DNS_DOWN', 300)(sources, 'downSeconds'),
});
