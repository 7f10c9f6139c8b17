/** The routes and jobs that delete accounts. */
import { DAY_MS, HOUR_MS } from '@tarvesk/basics';
import { numberFromEnv } from '../config/sources.ts';
import { accountEndRoutes } from '../http/account-end/index.ts';
import type { Area, Home } from '../runtime/home.ts';

export const accountEndArea = (home: Home): Area => ({
  routes: accountEndRoutes(home),
  jobs: [
    {
      name: 'удаление аккаунтов',
      everyMs: numberFromEnv('TARVESK_DELETE_TICK_MS', 600_000, 1000),
      run: home.accountEnd.runAccountDeletions,
    },
    {
      name: 'закончившиеся аккаунты',
      everyMs: DAY_MS,
      firstAfterMs: HOUR_MS,
      run: home.accountEnd.lookForEnded,
    },
  ],
});
