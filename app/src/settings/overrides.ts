/** The options with which the homeserver starts. Each replaces a default of the homeserver, so some are left out. */
import { join } from 'node:path';
import { GIB } from '@tarvesk/basics';
import type { createServer } from '@tarvesk/server';
import { domainOf } from './change.ts';
import { linesOf, listOf } from './kinds.ts';
import type { Settings } from './settings.ts';

type Key = keyof NonNullable<Parameters<typeof createServer>[0]>;
export type Overrides = ReturnType<typeof buildOverrides>;

function deaddropNodes({ federation, nodes }: Settings): { deaddropNodes?: string } {
  if (!federation) return { deaddropNodes: 'off' };
  const own = linesOf(nodes);
  return own.length > 0 ? { deaddropNodes: own.join(',') } : {};
}

const clusterOf = (settings: Settings) => ({
  enabled: true,
  domain: settings.clusterDomain.trim().toLowerCase(),
  nodes: linesOf(settings.clusterNodes),
  selfIp: settings.clusterSelfIp.trim(),
  port: settings.clusterPort,
  region: settings.clusterRegion.trim(),
  rf: settings.clusterRf,
  dns: {
    enabled: settings.clusterDnsEnabled,
    provider: 'cloudflare',
    token: settings.clusterDnsToken,
    zone: settings.clusterDnsZone.trim(),
    record: settings.clusterDnsRecord.trim(),
    downSeconds: settings.clusterDnsDown,
  },
});

export function buildOverrides(settings: Settings, dataDir: string) {
  const domain = domainOf(settings);
  return {
    domain,
    // `domains` is always given. Otherwise the homeserver would serve the domains of all its accounts, even one that
    // has moved to another server.
    domains: [domain, ...listOf(settings.domains)].map((name) => name.toLowerCase()),
    port: settings.port,
    ports: [settings.port],
    storePath: join(dataDir, 'store.json'),
    storageMaxBytes: Math.max(1, settings.storageMaxGB) * GIB,
    registrationEnabled: settings.registrationEnabled,
    registrationInviteCode: settings.inviteCode.trim() || null,
    admins: [...settings.admins],
    historyRetention: settings.retention || 'forever',
    relayUrl: settings.relayUrl.trim() || null,
    botapiEnabled: false,
    ...deaddropNodes(settings),
    ...(settings.clusterEnabled && { cluster: clusterOf(settings) }),
  } satisfies Partial<Record<Key, unknown>>;
}
