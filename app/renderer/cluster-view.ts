/** Shows the nodes that serve the domain together. */
import type { StatusSnapshot } from '../src/runner/snapshot.ts';
import { I18N } from './i18n/index.ts';
import { write } from './page.ts';

const { t } = I18N;
type Cluster = StatusSnapshot['cluster'];
type Enabled = Extract<Cluster, { enabled: true }>;

function mark(node: Enabled['nodes'][number]): string {
  if (node.self) return '•';
  if (!node.keyResolved) return '…';
  if (node.alive) return '✓';
  return node.inDns === false ? '✗⚠' : '✗';
}

function statusRow({ nodes, rf }: Enabled): string {
  const list = nodes.map((node) => `${node.ip || node.fqdn}${mark(node)}`);
  return [t('cfg.clusterOn', { n: nodes.length, rf }), ...list].join('  ');
}

function dnsRow({ dns }: Enabled): string {
  if (!dns.enabled) return '';
  if (!dns.configured) return `DNS: ${dns.error || t('cfg.clusterDnsNoToken')}`;
  const parts = [dns.records.join(', ') || '…', dns.managedBy && `mgr ${dns.managedBy}`, dns.error];
  return `DNS: ${parts.filter(Boolean).join(' · ')}`;
}

function selfRow(cluster: Cluster | undefined): string {
  if (!cluster || !('self' in cluster)) return '';
  const { self, domain } = cluster;
  const name = `${t('cfg.clusterSelf')} ${self.ip || domain}`;
  return self.pub ? `${name}\n${self.pub}` : name;
}

export function renderClusterStatus(cluster: Cluster | undefined): void {
  write('clSelfRow', selfRow(cluster));
  write('clDnsRow', cluster?.enabled ? dnsRow(cluster) : '');
  write('clStatusRow', cluster?.enabled ? statusRow(cluster) : t('cfg.clusterOff'));
}
