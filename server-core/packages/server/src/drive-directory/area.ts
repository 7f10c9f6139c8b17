/** The distributed drive as an area of the homeserver. */
import { HOUR_MS } from '@tarvesk/basics';
import { driveRoutes } from '../http/drive/index.ts';
import type { Area, Home } from '../runtime/home.ts';

export const driveArea = ({ drive }: Home): Area => ({
  routes: driveRoutes(drive),
  jobs: [
    {
      name: 'тариф диска',
      everyMs: drive.tariff.periodMs,
      run: drive.tariff.refresh,
      firstAfterMs: 0,
    },
    { name: 'диск удалённых', everyMs: 6 * HOUR_MS, run: drive.clearEnded, firstAfterMs: HOUR_MS / 6 },
  ],
});
