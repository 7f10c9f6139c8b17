/** The settings of a cluster of homeservers that share one domain. */
import { isFields } from '@tarvesk/wire';
import { blankList, flag, positive, type Sources, text } from './sources.ts';

const DNS_API = 'https://api.cloudflare.com/client/v4';

export function clusterConfig({ env, file }: Sources) {
  const own = isFields(file.cluster) ? file.cluster : {};
  const sources = { env, file: own };
  return {
    enabled: flag('TARVESK_CLUSTER', false)(sources, 'enabled'),
    domain: text('TARVESK_CLUSTER_DOMAIN')(sources, 'domain').trim().toLowerCase(),
    /**
     * A line for each node: its address, and optionally a country code and a host name. The setting was once called
     * `peers`.
     */
    nodes: blankList(env.TARVESK_CLUSTER_NODES || env.TARVESK_CLUSTER_PEERS || own.nodes || own.peers),
    selfIp: text('TARVESK_CLUSTER_SELF_IP')(sources, 'selfIp').trim(),
    port: positive('TARVESK_CLUSTER_PORT', 443)(sources, 'port'),
    region: text('TARVESK_CLUSTER_REGION')(sources, 'region'),
    rf: positive('TARVESK_CLUSTER_RF', 2)(sources, 'rf'),
    nodeId: text('TARVESK_CLUSTER_NODE')(sources, 'nodeId'),
    dns: dnsConfig({ env, file: isFields(own.dns) ? own.dns : {} }),
  };
}

const dnsConfig = (sources: Sources) => ({
  enabled: flag('TARVESK_CLUSTER_DNS', false)(sources, 'enabled'),
  provider: text('TARVESK_CLUSTER_DNS_PROVIDER', 'cloudflare')(sources, 'provider'),
  /** The address of the DNS provider's API. */
  api: text('TARVESK_CLUSTER_DNS_API', DNS_API)(sources, 'api'),
  /** The operator's secret for the DNS provider. It is never logged or shown. */
  token: text('TARVESK_CLUSTER_DNS_TOKEN')(sources, 'token'),
  zone: text('TARVESK_CLUSTER_DNS_ZONE')(sources, 'zone'),
  record: text('TARVESK_CLUSTER_DNS_RECORD')(sources, 'record'),
  downSeconds: positive('TARVESK_CLUSTER_DNS_DOWN', 300)(sources, 'downSeconds'),
});

export type ClusterConfig = ReturnType<typeof clusterConfig>;
export type ClusterDnsConfig = ClusterConfig['dns'];
