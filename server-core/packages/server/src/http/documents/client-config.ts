/**
 * The settings that clients need before they sign in. Other homeservers ask for them too: a successful answer shows
 * that there is a homeserver at this address.
 */
import { withoutSlash } from '@tarvesk/basics';
import type { UdpFleet } from '../../calls/index.ts';
import type { ClusterManager } from '../../cluster/index.ts';
import { baseAddressOf } from '../../config/base-address.ts';
import type { Config } from '../../config/index.ts';
import type { DriveDirectory } from '../../drive-directory/index.ts';
import type { Services } from '../../services.ts';
import { any, type Route } from '../route.ts';

/**
 * Where clients reach the distributed drive, in the order of their tries: the entry points that the operator has set,
 * then all homeservers in the settings.
 */
function driveNodes(cfg: Pick<Config, 'driveEdges' | 'resolver' | 'domain'>): string[] {
  const edges = cfg.driveEdges.split(',').map(withoutSlash).filter(Boolean);
  const servers = [baseAddressOf(cfg.resolver, cfg.domain), ...Object.values(cfg.resolver)].filter(Boolean);
  return [...new Set([...edges, ...servers.map((address) => `${withoutSlash(address)}/_tarvesk/client/v1`)])];
}

/**
 * The address of this server's call relay. Callers pass it on to the person they call, so it is the public one: an
 * address in the caller's local network would lead that person nowhere.
 */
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
