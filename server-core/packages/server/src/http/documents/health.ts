/** Tells cluster nodes and monitors whether this server works. */
import type { Condition } from '../../runtime/condition.ts';
import type { SelfUpdate } from '../../self-update/area.ts';
import type { Services } from '../../services.ts';
import { any, Reply, type Route } from '../route.ts';

export const healthRoutes = (
  { cfg, version, rules: { domain } }: Pick<Services, 'cfg' | 'rules' | 'version'>,
  { problem, warnings }: Pick<Condition, 'problem' | 'warnings'>,
  selfUpdate: SelfUpdate,
): Route[] => [
  any('/health', 'open', () => {
    const { lastCheck, lastResult } = selfUpdate.updater?.state ?? {};
    const update = selfUpdate.updater && { lastCheck, lastResult };
    const warning = warnings().join('; ') || undefined;
    const about = { domain, version, autoupdate: cfg.autoupdate, update, warning };
    const error = problem();
    // Other nodes of the cluster take a node that answers 503 for dead. A node that can store nothing is of no use to
    // them.
    return error === null ? { ok: true, ...about } : new Reply(503, { ok: false, ...about, error });
  }),
];
