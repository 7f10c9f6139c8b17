/** The administrator's panel. Each route reads its request and asks the administration. */
import type { Administration } from '../../administration/index.ts';
import { get, grouped, post, type Route } from '../route.ts';

/** Replies of changes that hold from the next start on. */
const restartRequired = true;

export const adminRoutes = ({
  administrators,
  backups,
  clusterSettings,
  deletions,
  domains,
  info,
  storage,
  tier,
  udp,
  updates,
}: Administration): Route[] => [
  post('admin/grant-admin', 'admin', async ({ body }) => ({
    ok: true,
    ...administrators.grant((await body()).userId),
  })),
  post('admin/revoke-admin', 'admin', async ({ body }) => ({
    ok: true,
    ...administrators.revoke((await body()).userId),
  })),
  get('admin/admins', 'admin', () => ({ ok: true, ...administrators.list() })),

  post('admin/domains', 'admin', async ({ body }) => ({
    ok: true,
    domains: domains.save((await body()).domains),
    restartRequired,
  })),
  post('admin/cluster', 'admin', async ({ body }) => ({
    ok: true,
    cluster: clusterSettings.save(await body()),
    restartRequired,
  })),
  get('admin/cluster/dns-peers', 'admin', () => clusterSettings.dnsPeers()),
  get('admin/info', 'admin', info),
  post('admin/udp', 'admin', async ({ body }) => ({ ok: true, udp: udp.change(await body()) })),
  post('admin/update-check', 'admin', () => updates.check()),
  post('admin/update-mirror', 'admin', async ({ body }) => ({
    ok: true,
    mirror: updates.chooseMirror((await body()).mirror),
    update: updates.view(),
  })),
  get('admin/deletions', 'admin', ({ query }) => ({
    items: deletions(Number(query.get('limit')), Number(query.get('before'))),
  })),
  ...grouped([
    get('admin/backups', 'admin', () => ({ ok: true, ...backups.state() })),
    post('admin/backups/run', 'admin', async ({ body }) => {
      const { drive } = await body();
      const result = await backups.run({ drive: typeof drive === 'boolean' ? drive : null });
      return { ...result, state: backups.state() };
    }),
    get('admin/tier', 'admin', async () => ({
      ok: true,
      tier: tier.state(),
      days: tier.choices,
      drives: await tier.drives(),
    })),
    post('admin/tier', 'admin', async ({ body }) => ({ ok: true, tier: tier.change(await body()) })),
    post('admin/tier/run', 'admin', async () => ({ ok: true, ...(await tier.run()), tier: tier.state() })),
    get('admin/drives', 'admin', async () => ({ ok: true, drives: await tier.drives() })),
    post('admin/drives', 'admin', async ({ body }) => {
      const { check, ...change } = await body();
      if (check) return { ok: true, ...(await tier.checkDrive(check)) };
      return { ok: true, drives: await tier.changeDrives(change) };
    }),
  ]),
  get('admin/storage', 'admin', () => storage.view()),
  post('admin/storage', 'admin', async ({ body }) => ({ ok: true, ...(await storage.change(await body())) })),
];
