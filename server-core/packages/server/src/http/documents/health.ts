/** The liveness answer that cluster peers and monitors poll. */
import type { Services } from '../../services.ts';
import { any, type Route } from '../route.ts';

export interface UpdateState {
  readonly lastCheck: number;
  readonly lastResult: string | null;
}

export const healthRoutes = (
  { cfg, domain, version }: Pick<Services, 'cfg' | 'domain' | 'version'>,
  updateState: () => UpdateState | null,
): Route[] => [
  any('/health', 'open', () => ({
    ok: true,
    domain,
    version,
    autoupdate: cfg.autoupdate,
    update: updateState(),
  })),
];
