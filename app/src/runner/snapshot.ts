/** The homeserver's state at one moment. It is looked at while the server works, so no part of it may fail the whole. */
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
    /** It serves, but the operator has to do something. */
    warnings: readOr<string[]>([], () => server.condition.warnings()),
    /** Why the server can't do its work. */
    problem: readOr<string | null>(null, () => server.condition.problem()),
    users: readOr(0, () => server.store.countAccounts()),
    /** Since the process started. */
    uptimeMs: Math.round(process.uptime() * 1000),
    cluster: readOr<ClusterStatus>({ enabled: false }, () => server.cluster.status()),
  };
}
