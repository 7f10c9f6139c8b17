/** The discovery document: who this server is, and the keys by which others know it. */
import { DISCOVERY_PATH } from '@tarvesk/wire';
import { baseAddressOf } from '../../config/base-address.ts';
import { seedsOf } from '../../deaddrop-fed/settings.ts';
import { publicKeys, type ServerIdentity } from '../../identity.ts';
import type { Services } from '../../services.ts';
import { any, type Route } from '../route.ts';

export const discoveryRoutes = (
  { cfg, rules: { domains } }: Pick<Services, 'cfg' | 'rules'>,
  identity: ServerIdentity,
): Route[] => [
  any(DISCOVERY_PATH, 'open', ({ reqDomain }) => ({
    'm.server': reqDomain,
    base_url: baseAddressOf(cfg.resolver, reqDomain),
    keys: publicKeys(identity),
    domains,
    deaddrop: seedsOf(cfg).length > 0 || Boolean(cfg.deaddropBootstrap?.maintainerPub),
  })),
];
