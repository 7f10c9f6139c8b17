/** The liveness answer that cluster peers and monitors poll. */
import type { Services } from '../../services.ts';
import { any, type Route } from '../route.ts';

export const healthRoutes = ({
  cfg,
  version,
  rules: { domain },
}: Pick<Services, 'cfg' | 'rules' | 'version'>): Route[] => [
  any('/health', 'open', () => ({
    ok: true,
    domain,
    version,
    autoupdate: cfg.autoupdate,
    update: null,
  })),
];
