/** What clients have to know before they sign in. Other homeservers take any answer as proof that a homeserver is here. */
import { withoutSlash } from '@tarvesk/basics';
import type { UdpFleet } from '../../calls/index.ts';
import type { ClusterManager } from '../../cluster/index.ts';
import { baseAddressOf } from '../../config/base-address.ts';
import type { Config } from '../../config/index.ts';
import type { DriveDirectory } from '../../drive-directory/index.ts';
import type { Services } from '../../services.ts';
import { any, type Route } from '../route.ts';

/** The drive's own entry points, then the drive proxies of all homeservers in the settings. Clients try them in this order. */
function driveNodes(cfg: Pick<Config, 'driveEdges' | 'resolver' | 'domain'>): string[] {
  const edges = cfg.driveEdges.split(',').map(withoutSlash).filter(Boolean);
  const servers = [baseAddressOf(cfg.resolver, cfg.domain), ...Object.values(cfg.resolver)].filter(Boolean);
  return [...new Set([...edges, ...servers.map((address) => `${withoutSlash(address)}/_tarvesk/client/v1`)])];
}

/** Callers pass this address on. One of the caller's local network would lead the called person nowhere. */
const ownRelay = ({ resolver }: Pick<Config, 'resolver'>, domain: string): string =>
  `${withoutSlash(baseAddressOf(resolver, domain)).replace(/^http/, 'ws')}/_tarvesk/relay`;

export const clientConfigRoutes = (
  { cfg, version, rules: { domains } }: Pick<Services, 'cfg' | 'rules' | 'version'>,
  fleet: Pick<UdpFleet, 'udpClientCfg'>,
  cluster: Pick<ClusterManager, 'clientNodes'>,
  { tariff }: Pick<DriveDirectory, 'tariff'>,
): Route[] => [
  any('config', 'open', async ({ reqDomain }) => ({
    domain: reqDomain,
    domains,
    version,
    authV2: true,
    registrationEnabled: cfg.registrationEnabled,
    requiresInvite: Boolean(cfg.registrationInviteCode),
    relayUrl: cfg.relayUrl ?? null,
    relayUrls: [ownRelay(cfg, reqDomain), ...(cfg.relayUrls ?? (cfg.relayUrl ? [cfg.relayUrl] : []))],
    clusterNodes: cluster.clientNodes(),
    udp: await fleet.udpClientCfg(),
    historyRetention: cfg.historyRetention,
    driveNodes: driveNodes(cfg),
    driveFreeQuotaGb: tariff.current.freeQuotaGb,
    driveGraceDays: tariff.current.graceDays,
  })),
];
