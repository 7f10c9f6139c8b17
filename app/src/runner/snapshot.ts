/** Reports the homeserver's state. When one part can't be read, the others are reported all the same. */
import type { HomeserverHandle } from '@tarvesk/server';

export type StatusSnapshot = Readonly<ReturnType<typeof snapshot>>;

type ClusterStatus = ReturnType<HomeserverHandle['cluster']['status']> | { readonly enabled: false };

function readOr<T>(otherwise: T, read: () => T | undefined | null): T {
  try {
    return read() ?? otherwise;
  } catch {
    return otherwise;
  }
}

export function snapshot(server: HomeserverHandle) {
  const { version, domain, port, cfg } = server;
  return {
    running: true as const,
    version,
    domain,
    port,
    boundPorts: server.boundPorts ?? [],
    serverId: readOr<string | null>(null, () => server.serverIdentity.edPubHex),
    registrationEnabled: cfg.registrationEnabled ?? false,
    requiresInvite: Boolean(cfg.registrationInviteCode),
    retention: cfg.historyRetention ?? null,
    relay: Boolean(server.relay),
    rendezvous: Boolean(server.rendezvous),
    federation: Boolean(server.ddfed),
    storageBytes: readOr(0, () => server.storage.totalBytes()),
    storageMaxBytes: cfg.storageMaxBytes ?? 0,
    /** What the operator should mend while the homeserver still works. */
    warnings: readOr<string[]>([], () => server.condition.warnings()),
    /** Why the homeserver can't do its work; null when it can. */
    problem: readOr<string | null>(null, () => server.condition.problem()),
    users: readOr(0, () => server.store.countAccounts()),
    /** The time since the homeserver's process started. */
    uptimeMs: Math.round(process.uptime() * 1000),
    cluster: readOr<ClusterStatus>({ enabled: false }, () => server.cluster.status()),
  };
}
