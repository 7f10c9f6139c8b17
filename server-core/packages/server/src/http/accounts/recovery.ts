/** Where a forgotten password is replaced by means of the recovery phrase. */
import { createRecovery, type RecoveryNeeds } from '../../accounts/recovery.ts';
import { post, type Route } from '../route.ts';

export function recoveryRoutes(services: RecoveryNeeds): Route[] {
  const recovery = createRecovery(services);
  return [
    post('seed-backup', 'user', async ({ userId, token, body }) => {
      await recovery.enablePhrase(userId, token, await body());
      return { ok: true };
    }),
    post('recover-seed', 'open', async ({ address, body }) => ({
      ok: true,
      ...(await recovery.recover(await body(), address)),
    })),
    post('key-backup', 'user', async ({ userId, body }) => {
      await recovery.replaceKeyBackup(userId, await body());
      return { ok: true };
    }),
  ];
}
