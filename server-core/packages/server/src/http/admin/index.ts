/** The administrator's panel. Each route reads its request and asks the administration. */
import type { Administration } from '../../administration/index.ts';
import { deed, get, grouped, post, type Route } from '../route.ts';

/** Tells the administrator that a change takes effect only at the next start. */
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
  deed('admin/grant-admin', 'admin', async ({ body }) => administrators.grant((await body()).userId)),
  deed('admin/revoke-admin', 'admin', async ({ body }) => administrators.revoke((await body()).userId)),
  get('admin/admins', 'admin', () => ({ ok: true, ...administrators.list() })),

  deed('admin/domains', 'admin', async ({ body }) => ({
    domains: domains.save((await body()).domains),
    restartRequired,
  })),
  deed('admin/cluster', 'admin', async ({ body }) => ({
    cluster: clusterSettings.save(await body()),
    restartRequired,
  })),
  get('admin/cluster/dns-peers', 'admin', () => clusterSettings.dnsPeers()),
  get('admin/info', 'admin', info),
  deed('admin/udp', 'admin', async ({ body }) => ({ udp: udp.change(await body()) })),
  post('admin/update-check', 'admin', () => updates.check()),
  deed('admin/update-mirror', 'admin', async ({ body }) => ({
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
    deed('admin/tier', 'admin', async ({ body }) => ({ tier: tier.change(await body()) })),
    deed('admin/tier/run', 'admin', async () => ({ ...(await tier.run()), tier: tier.state() })),
    get('admin/drives', 'admin', async () => ({ ok: true, drives: await tier.drives() })),
    deed('admin/drives', 'admin', async ({ body }) => {
      const { check, ...change } = await body();
      if (check) return tier.checkDrive(check);
      return { drives: await tier.changeDrives(change) };
    }),
  ]),
  get('admin/storage', 'admin', () => storage.view()),
  deed('admin/storage', 'admin', async ({ body }) => storage.change(await body())),
];
