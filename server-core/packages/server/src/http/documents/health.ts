/** The liveness answer that cluster peers and monitors poll. */
import type { Services } from '../../services.ts';
import { any, type Route } from '../route.ts';

export const healthRoutes = ({
  cfg,
  domain,
  version,
}: Pick<Services, 'cfg' | 'domain' | 'version'>): Route[] => [
  any('/health', 'open', () => ({
    ok: true,
    domain,
    version,
    autoupdate: cfg.autoupdate,
    update: null,
  })),
];
